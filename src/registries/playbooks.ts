import { PlaybookDraftStep } from '../components/playbooks/PlaybookDraftStep.tsx'
import { PlaybookSection } from '../components/playbooks/PlaybookSection.tsx'
import { belowSteps } from '../slots/parts.ts'
import { sidebarSections } from '../slots/sidebar.ts'

sidebarSections.add(1600, PlaybookSection)
belowSteps.add(110, PlaybookDraftStep)
