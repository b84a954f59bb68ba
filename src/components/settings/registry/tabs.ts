/**
 * The tabs of the settings, in their order. To add one, write a component without props and enter it here;
 * its content is a row of `SettingsSection`. Shared pieces beside it:
 *
 *     SettingsSection   a heading with its controls
 *     TextSetting, NumberSetting   fields that save while one types
 *     SecretField       a key that is saved and never read back
 *     changeSettings    saves any other control's change
 *     useWork           one click at a time: spinner, failure, word of success
 *
 * Anything in the window opens a tab with `setUi({ settings: true, settingsTab: 'models' })`, and with
 * `settingsSection: 'Limits'` at that section.
 */
import { Cpu, KeyRound, type LucideIcon, ShieldCheck } from 'lucide-react'
import { later, type Openable } from '../../frame/registry/entry.ts'

interface SettingsTab extends Openable {
  id: string
  label: string
  icon: LucideIcon
}

export const settingsTabs: SettingsTab[] = [
  {
    id: 'accounts',
    label: 'Accounts',
    icon: KeyRound,
    view: later(() => import('../accounts/AccountsSettings.tsx'), 'AccountsSettings'),
  },
  {
    id: 'models',
    label: 'Models',
    icon: Cpu,
    view: later(() => import('../ModelsSettings.tsx'), 'ModelsSettings'),
  },
  {
    id: 'approvals',
    label: 'Approvals',
    icon: ShieldCheck,
    view: later(() => import('../rules/ApprovalsSettings.tsx'), 'ApprovalsSettings'),
  },
]
