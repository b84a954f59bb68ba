import { later } from '../slots/later.ts'
import { panels } from '../slots/panels.ts'
import { accountCards } from '../slots/settings.ts'

panels.github = {
  view: later(() => import('../components/code-host/PullRequestPanel.tsx'), 'PullRequestPanel'),
  width: 440,
}

accountCards.add(500, {
  view: later(() => import('../components/code-host/CloudflareAccount.tsx'), 'CloudflareAccount'),
})
