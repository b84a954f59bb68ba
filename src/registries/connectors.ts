import { Plug } from 'lucide-react'
import { later } from '../slots/later.ts'
import { accountCards, settingsTabs } from '../slots/settings.ts'

settingsTabs.add(260, {
  id: 'connectors',
  label: 'Connectors',
  keywords: 'mcp servers plugins integrations',
  icon: Plug,
  view: later(() => import('../components/connectors/ConnectorsSettings.tsx'), 'ConnectorsSettings'),
})

accountCards.add(200, {
  hostOnly: true,
  view: later(() => import('../components/connectors/DaduvVaultCard.tsx'), 'DaduvVaultCard'),
})
