import { later } from '../slots/later.ts'
import { panels } from '../slots/panels.ts'

panels.research = {
  view: later(() => import('../components/research/ResearchPanel.tsx'), 'ResearchPanel'),
  width: 600,
}
