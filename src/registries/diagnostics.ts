import { Stethoscope } from 'lucide-react'
import { later } from '../slots/later.ts'
import { settingsTabs } from '../slots/settings.ts'

settingsTabs.add(240, {
  id: 'diagnostics',
  label: 'Diagnostics',
  keywords: 'self-test health problems troubleshooting',
  icon: Stethoscope,
  view: later(() => import('../components/diagnostics/DiagnosticsSettings.tsx'), 'DiagnosticsSettings'),
})
