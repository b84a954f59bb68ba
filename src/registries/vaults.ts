import { Lock } from 'lucide-react'
import { later } from '../slots/later.ts'
import { accountCards, appsSections, settingsTabs } from '../slots/settings.ts'

settingsTabs.add(270, {
  id: 'apps',
  label: 'Apps & logins',
  keywords: 'vault passwords credentials linked apps',
  icon: Lock,
  hostOnly: true,
  view: later(() => import('../components/vaults/AppsSettings.tsx'), 'AppsSettings'),
})

appsSections.add(
  200,
  later(() => import('../components/vaults/VaultSection.tsx'), 'VaultSection'),
)

accountCards.add(100, {
  hostOnly: true,
  view: later(() => import('../components/vaults/BrenvaultCard.tsx'), 'BrenvaultCard'),
})
