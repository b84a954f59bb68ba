import { later } from '../slots/later.ts'
import { accountCards } from '../slots/settings.ts'

accountCards.add(700, {
  hostOnly: true,
  view: later(() => import('../components/web-link/WebLinkCard.tsx'), 'WebLinkCard'),
})
