import { Cpu, KeyRound, ShieldCheck } from 'lucide-react'
import { dialogs } from '../slots/dialogs.ts'
import { later } from '../slots/later.ts'
import { accountCards, settingsTabs } from '../slots/settings.ts'

dialogs.settings = {
  isOpen: ({ ui }) => ui.settings,
  close: (state) => state.setUi({ settings: false }),
  view: later(() => import('../components/settings/SettingsDialog.tsx'), 'SettingsDialog'),
}

settingsTabs.add(100, {
  id: 'accounts',
  label: 'Accounts',
  icon: KeyRound,
  view: later(() => import('../components/settings/accounts/AccountsSettings.tsx'), 'AccountsSettings'),
})
settingsTabs.add(200, {
  id: 'models',
  label: 'Models',
  icon: Cpu,
  view: later(() => import('../components/settings/ModelsSettings.tsx'), 'ModelsSettings'),
})
settingsTabs.add(300, {
  id: 'approvals',
  label: 'Approvals',
  icon: ShieldCheck,
  view: later(() => import('../components/settings/rules/ApprovalsSettings.tsx'), 'ApprovalsSettings'),
})

accountCards.add(300, {
  view: later(() => import('../components/settings/accounts/ModelRouter.tsx'), 'ModelRouter'),
})
accountCards.add(400, {
  view: later(() => import('../components/settings/accounts/CodeHost.tsx'), 'CodeHost'),
})
accountCards.add(600, {
  view: later(() => import('../components/settings/accounts/WebSearch.tsx'), 'WebSearch'),
})
