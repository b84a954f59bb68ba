import type { TurnOptions } from '../../common/chats/messages.ts'
import type { ModelRef } from '../../common/models/models.ts'
import { NO_CHAT } from './drafts.ts'
import type { AppState, Patch, Slice } from './state.ts'

/** What the person has switched under a chat's message box. */
export interface ComposerOptions extends TurnOptions {
  /** Send goes to the media PC, not to the chat's model. */
  direct?: boolean
  /** Send goes to every model of `compareModels`, not to the chat's own. */
  compare?: boolean
  compareModels?: ModelRef[]
  blind?: boolean
  /** The run that is shown under the message box. */
  compareId?: string
  /** Until the person opens or closes it, the tutor's panel is open in a chat that has a track. */
  tutorOpen?: boolean
}

/** The options with which every chat begins as the person chose last, and the setting that keeps each. */
const SETTING = { toolsOn: 'toolsEnabled', verify: 'verifyDefault' } as const
type Option = keyof typeof SETTING

interface ComposerOptionsSlice {
  /** Each chat's options, by its id or under `NO_CHAT`: only what the person chose, for as long as the page lasts. */
  composerOptions: Record<string, ComposerOptions>
  setComposerOptions(chatId: string | null, change: ComposerOptions): void
  /** Chooses for this chat and all others. */
  choose(chatId: string | null, option: Option, isOn: boolean): Promise<void>
}

export const composerOptions: Slice<ComposerOptionsSlice> = (set, get) => ({
  composerOptions: {},
  setComposerOptions(chatId, change) {
    const key = chatId ?? NO_CHAT
    set(({ composerOptions: all }) => ({ composerOptions: { ...all, [key]: { ...all[key], ...change } } }))
  },

  choose(chatId, option, isOn) {
    get().setComposerOptions(chatId, { [option]: isOn })
    return get().saveSettings({ [SETTING[option]]: isOn })
  },
})

/** The options that whatever starts an answer in this chat sends along. */
export function turnOptions({ composerOptions, settings }: AppState, chatId: string | null): TurnOptions {
  const { toolsOn, verify, reasoningEffort } = composerOptions[chatId ?? NO_CHAT] ?? {}
  return {
    toolsOn: toolsOn ?? settings?.toolsEnabled ?? true,
    verify: verify ?? settings?.verifyDefault,
    reasoningEffort,
  }
}

/** A changed setting is the person's newest word: it ends every chat's own choice. */
export function followSettings(state: AppState, before: AppState): Patch {
  const isChanged = (option: Option) =>
    state.settings?.[SETTING[option]] !== before.settings?.[SETTING[option]]
  const changed = (Object.keys(SETTING) as Option[]).filter(isChanged)
  if (!changed.length) return state
  const unset = Object.fromEntries(changed.map((option) => [option, undefined]))
  const chats = Object.entries(state.composerOptions).map(([id, options]) => [id, { ...options, ...unset }])
  return { composerOptions: Object.fromEntries(chats) }
}
