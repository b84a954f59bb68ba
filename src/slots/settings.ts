/**
 * The tabs of the settings, in their order. To add one, write a component without props and enter it;
 * its content is a row of `SettingsSection`. Shared pieces in components/settings/:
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
import type { LucideIcon } from 'lucide-react'
import type { Openable } from './openable.ts'
import { slot } from './slot.ts'

interface SettingsTab extends Openable {
  id: string
  label: string
  icon: LucideIcon
  /** The command palette has no row that opens it. */
  notInPalette?: true
}

export const settingsTabs = slot<SettingsTab>()

/** The cards of the Accounts tab, each usually one `SettingsSection`. */
export const accountCards = slot<Openable>()
