import type { TurnOptions } from '../../common/chats/messages.ts'
import { safeJson } from '../../common/json.ts'
import { NO_CHAT } from './drafts.ts'
import { isLimitedWebUser } from './start.ts'
import type { AppState, Patch, Slice } from './state.ts'
import { OWN_CHOICES, recall, remember } from './storage.ts'

declare module './state.ts' {
  interface AppState extends ComposerOptionsSlice {}
}

/** What the person has switched under a chat's message box. A feature adds its options from its own file. */
export interface ComposerOptions extends TurnOptions {}

/** The options with which every chat begins as the person chose last, and the setting that keeps each. */
const SETTING = { toolsOn: 'toolsEnabled', verify: 'verifyDefault' } as const
type Option = keyof typeof SETTING
type Choices = Pick<TurnOptions, Option>

interface ComposerOptionsSlice {
  /** Each chat's options, by its id or under `NO_CHAT`: only what the person chose, for as long as the page lasts. */
  composerOptions: Record<string, ComposerOptions>
  /** A member's: the settings are common to their organisation, so their browser keeps these. */
  ownChoices: Choices
  setComposerOptions(chatId: string | null, change: ComposerOptions): void
  /** Chooses for this chat and all others. */
  choose(chatId: string | null, option: Option, isOn: boolean): Promise<void>
}

export const composerOptions: Slice<ComposerOptionsSlice> = (set, get) => ({
  composerOptions: {},
  ownChoices: safeJson<Choices>(recall(OWN_CHOICES) ?? '', {}),
  setComposerOptions(chatId, change) {
    const key = chatId ?? NO_CHAT
    set(({ composerOptions: all }) => ({ composerOptions: { ...all, [key]: { ...all[key], ...change } } }))
  },

  async choose(chatId, option, isOn) {
    const { web, ownChoices, setComposerOptions, saveSettings } = get()
    setComposerOptions(chatId, { [option]: isOn })
    if (!isLimitedWebUser(web)) return saveSettings({ [SETTING[option]]: isOn })
    const choices = { ...ownChoices, [option]: isOn }
    set({ ownChoices: choices })
    remember(OWN_CHOICES, JSON.stringify(choices))
  },
})

const choicesIn = ({ web, settings, ownChoices }: AppState): Choices =>
  isLimitedWebUser(web)
    ? { toolsOn: true, verify: false, ...ownChoices }
    : { toolsOn: settings?.toolsEnabled ?? true, verify: settings?.verifyDefault }

/** The options that whatever starts an answer in this chat sends along. */
export function turnOptions(state: AppState, chatId: string | null): TurnOptions {
  const { toolsOn, verify, reasoningEffort } = state.composerOptions[chatId ?? NO_CHAT] ?? {}
  const choices = choicesIn(state)
  return { toolsOn: toolsOn ?? choices.toolsOn, verify: verify ?? choices.verify, reasoningEffort }
}

/** A changed choice is the person's newest word: it ends every chat's own. */
export function followChoices(state: AppState, before: AppState): Patch {
  const [now, then] = [choicesIn(state), choicesIn(before)]
  const changed = (Object.keys(SETTING) as Option[]).filter((option) => now[option] !== then[option])
  if (!changed.length) return state
  const unset = Object.fromEntries(changed.map((option) => [option, undefined]))
  const chats = Object.entries(state.composerOptions).map(([id, options]) => [id, { ...options, ...unset }])
  return { composerOptions: Object.fromEntries(chats) }
}
