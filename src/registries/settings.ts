import { ChartNoAxesColumn, Cpu, Keyboard, KeyRound, Palette, Server, ShieldCheck } from 'lucide-react'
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
settingsTabs.add(220, {
  id: 'usage',
  label: 'Usage',
  icon: ChartNoAxesColumn,
  view: later(() => import('../components/settings/usage/UsageSettings.tsx'), 'UsageSettings'),
})
settingsTabs.add(300, {
  id: 'approvals',
  label: 'Approvals',
  icon: ShieldCheck,
  view: later(() => import('../components/settings/rules/ApprovalsSettings.tsx'), 'ApprovalsSettings'),
})
settingsTabs.add(400, {
  id: 'hermes',
  label: 'Hermes',
  icon: Server,
  hostOnly: true,
  view: later(() => import('../components/settings/HermesSettings.tsx'), 'HermesSettings'),
})
settingsTabs.add(500, {
  id: 'keyboard',
  label: 'Keyboard',
  icon: Keyboard,
  view: later(() => import('../components/settings/KeyboardSettings.tsx'), 'KeyboardSettings'),
})
settingsTabs.add(600, {
  id: 'personal',
  label: 'Personalize',
  icon: Palette,
  view: later(() => import('../components/settings/personal/PersonalizeSettings.tsx'), 'PersonalizeSettings'),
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
