import { StarterTemplates } from '../components/starters/StarterTemplates.tsx'
import { bars } from '../slots/bars.ts'

bars.emptyChat.add(300, StarterTemplates)
