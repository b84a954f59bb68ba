import type { TurnOptions } from '../../common/chats/messages.ts'
import { NO_CHAT } from './drafts.ts'
import { isLimitedWebUser } from './start.ts'
import type { AppState, Patch, Slice } from './state.ts'

declare module './state.ts' {
  interface AppState extends ComposerOptionsSlice {}
}

/** What the person has switched under a chat's message box. A feature adds its options from its own file. */
export interface ComposerOptions extends TurnOptions {}

/** The options that begin as a setting. */
const FOLLOWED = { toolsOn: 'toolsEnabled', verify: 'verifyDefault' } as const

interface ComposerOptionsSlice {
  /** Each chat's options, by its id or under `NO_CHAT`: only what the person chose, for as long as the page lasts. */
  composerOptions: Record<string, ComposerOptions>
  setComposerOptions(chatId: string | null, change: ComposerOptions): void
  /** Chooses for the other chats, too. A member shares the settings with colleagues, and so chooses for this one. */
  chooseForChats(chatId: string | null, option: keyof typeof FOLLOWED, isOn: boolean): Promise<void>
}

export const composerOptions: Slice<ComposerOptionsSlice> = (set, get) => ({
  composerOptions: {},
  setComposerOptions(chatId, change) {
    const key = chatId ?? NO_CHAT
    set(({ composerOptions: all }) => ({ composerOptions: { ...all, [key]: { ...all[key], ...change } } }))
  },

  async chooseForChats(chatId, option, isOn) {
    const { web, setComposerOptions, saveSettings } = get()
    setComposerOptions(chatId, { [option]: isOn })
    if (!isLimitedWebUser(web)) await saveSettings({ [FOLLOWED[option]]: isOn })
  },
})

/** The options that whatever starts an answer in this chat sends along. */
export function turnOptions(state: AppState, chatId: string | null): TurnOptions {
  const { toolsOn, verify, reasoningEffort } = state.composerOptions[chatId ?? NO_CHAT] ?? {}
  return {
    toolsOn: toolsOn ?? state.settings?.toolsEnabled ?? true,
    verify: verify ?? state.settings?.verifyDefault,
    reasoningEffort,
  }
}

/** A changed setting is the person's newest word: it ends every chat's own choice. */
export function followSettings(state: AppState, before: AppState): Patch {
  const changed = Object.entries(FOLLOWED).filter(
    ([, name]) => state.settings?.[name] !== before.settings?.[name],
  )
  if (!changed.length) return state
  const unset = Object.fromEntries(changed.map(([option]) => [option, undefined]))
  const chats = Object.entries(state.composerOptions).map(([id, options]) => [id, { ...options, ...unset }])
  return { composerOptions: Object.fromEntries(chats) }
}
