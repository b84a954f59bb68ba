import { PlaybookSection } from '../components/playbooks/PlaybookSection.tsx'
import { sidebarSections } from '../slots/sidebar.ts'

sidebarSections.add(1600, PlaybookSection)
