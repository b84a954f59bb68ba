import { browserStartSections } from '../slots/browser.ts'
import { later } from '../slots/later.ts'

browserStartSections.add(
  100,
  later(() => import('../components/signups/SignupQueuePanel.tsx'), 'SignupQueuePanel'),
)
