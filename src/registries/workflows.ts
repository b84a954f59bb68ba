import { later } from '../slots/later.ts'
import { panels } from '../slots/panels.ts'

panels.workflows = {
  view: later(() => import('../components/workflows/WorkflowsPanel.tsx'), 'WorkflowsPanel'),
  width: 920,
  fitsFrom: 1680,
}
