import { later } from '../slots/later.ts'
import { panels } from '../slots/panels.ts'

panels.browser = {
  view: later(() => import('../components/browser/BrowserPanel.tsx'), 'BrowserPanel'),
  hostOnly: true,
}
