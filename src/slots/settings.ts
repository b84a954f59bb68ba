/**
 * The tabs of the settings, in their order. To add one, write a component without props and enter it;
 * its content is a row of `SettingsSection`. Shared pieces in components/settings/:
 *
 *     SettingsSection   a heading with its controls
 *     TextSetting, NumberSetting   fields that save while one types
 *     SliderSetting     a slider that saves when it is let go
 *     SecretField       a key that is saved and never read back
 *     changeSettings    saves any other control's change
 *     useWork           one click at a time: spinner, failure, word of success (in widgets/)
 *
 * Anything in the window opens a tab with `setUi({ settings: true, settingsTab: 'models' })`, and with
 * `settingsSection: 'Limits'` at that section.
 */
import type { LucideIcon } from 'lucide-react'
import type { ComponentType } from 'react'
import type { AppState } from '../store/state.ts'
import type { Openable, Place } from './openable.ts'
import { slot } from './slot.ts'

interface FoundSection extends Pick<Openable, 'hostOnly'> {
  title: string
  keywords: string
}

interface SettingsTab extends Openable {
  id: string
  label: string
  icon: LucideIcon
  /** What people look for in it: by these words, too, the command palette finds the tab. */
  keywords: string
  /** Sections of a long tab that the palette opens by themselves. */
  sections?: FoundSection[]
  /** How many things in it wait for the person. */
  waiting?(state: AppState): number
}

export const settingsTabs = slot<SettingsTab>()

/** Above the open tab, whose id each is given; it draws nothing on the tabs that it is not meant for. */
export const settingsTop = slot<ComponentType<{ tab: string }>>()

/** The cards of the Accounts tab, each usually one `SettingsSection`. */
export const accountCards = slot<Openable>()

/** The sections of the tab Apps & logins, which only the host has. */
export const appsSections = slot<Place>()

/** What follows Notifications in the Personalize tab: each one `SettingsSection`, or nothing where it has no place. */
export const personalSections = slot<ComponentType>()
