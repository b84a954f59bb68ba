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
  keywords: 'sign in login api key openrouter github cloudflare brave link this pc',
  icon: KeyRound,
  view: later(() => import('../components/settings/accounts/AccountsSettings.tsx'), 'AccountsSettings'),
})
settingsTabs.add(200, {
  id: 'models',
  label: 'Models',
  keywords:
    'default reasoning effort limits local servers ollama gpu spending guard paid context checkpoints compact',
  icon: Cpu,
  view: later(() => import('../components/settings/ModelsSettings.tsx'), 'ModelsSettings'),
})
settingsTabs.add(220, {
  id: 'usage',
  label: 'Usage',
  keywords: 'budget cost price spending money tokens statistics feedback',
  icon: ChartNoAxesColumn,
  view: later(() => import('../components/settings/usage/UsageSettings.tsx'), 'UsageSettings'),
})
settingsTabs.add(300, {
  id: 'approvals',
  label: 'Approvals',
  keywords: 'ask first approve permissions allow trusted rules',
  icon: ShieldCheck,
  view: later(() => import('../components/settings/rules/ApprovalsSettings.tsx'), 'ApprovalsSettings'),
})
settingsTabs.add(400, {
  id: 'hermes',
  label: 'Hermes',
  keywords: 'gateway log',
  icon: Server,
  hostOnly: true,
  view: later(() => import('../components/settings/HermesSettings.tsx'), 'HermesSettings'),
})
settingsTabs.add(500, {
  id: 'keyboard',
  label: 'Keyboard',
  keywords: 'hotkeys combos',
  icon: Keyboard,
  view: later(() => import('../components/settings/KeyboardSettings.tsx'), 'KeyboardSettings'),
})
settingsTabs.add(600, {
  id: 'personal',
  label: 'Personalize',
  keywords: 'custom instructions system prompt tray startup autostart dictation microphone speech voice',
  sections: [
    { title: 'Language', keywords: 'translation' },
    { title: 'Quick Ask', keywords: 'small window shortcut', hostOnly: true },
    { title: 'Brennic Inline', keywords: 'popup selected text' },
    { title: 'Notifications', keywords: 'sounds quiet' },
    { title: 'Accessibility', keywords: 'contrast motion' },
    { title: 'Look and feel', keywords: 'theme dark light night mode text font size zoom read aloud' },
    { title: 'Appearance Studio', keywords: 'colour color accent font density' },
  ],
  icon: Palette,
  view: later(() => import('../components/settings/personal/PersonalizeSettings.tsx'), 'PersonalizeSettings'),
})

// Before the vaults: it is what a newcomer looks for.
accountCards.add(50, {
  view: later(() => import('../components/settings/accounts/ModelRouter.tsx'), 'ModelRouter'),
})
accountCards.add(400, {
  view: later(() => import('../components/settings/accounts/CodeHost.tsx'), 'CodeHost'),
})
accountCards.add(600, {
  view: later(() => import('../components/settings/accounts/WebSearch.tsx'), 'WebSearch'),
})
