import { sanitizeAppearance } from '../../common/appearance.ts'
import { safeJson } from '../../common/json.ts'
import type { OnboardingState, Settings, ShortcutSettings } from '../../common/settings.ts'
import { defaultKeyBindings } from '../../common/shortcuts.ts'
import { api } from '../api/client.ts'
import { keepSame } from './lists.ts'
import { isLimitedWebUser } from './start.ts'
import { type AppState, atStart, type Slice } from './state.ts'
import { OWN_SETTINGS, recall, remember } from './storage.ts'

interface SettingsSlice {
  /** Null until the state has loaded. The shortcut settings live here too and have no copy elsewhere. */
  settings: Settings | null
  /** Which secret slots are set; never a value. */
  secrets: Record<string, boolean>
  /** Slots whose key was saved but cannot be read on this PC; entered anew, it counts as set. */
  lostKeys: string[]
  /** Saves the given keys. Fails with the server's sentence. */
  saveSettings(patch: Partial<Settings>): Promise<void>
  /** Lays the given fields and bindings over the present ones. To reset them, save them with `saveSettings`. */
  updateKeyboardShortcuts(patch: Partial<ShortcutSettings>): Promise<void>
  /** Remembers a palette command as the latest one. */
  recordCommand(id: string): void
}

const MAX_RECENT = 8

atStart({
  take: ({ settings, secrets, lostKeys, web = null }, state) => ({
    settings: takeSettings({ ...state, web }, settings),
    secrets,
    lostKeys,
  }),
})

export const settings: Slice<SettingsSlice> = (set, get) => {
  /** Shows at once, saves then. */
  function saveShortcuts(change: Partial<ShortcutSettings>): Promise<void> {
    const { settings, saveSettings } = get()
    const keyboardShortcuts = { ...DEFAULT_SHORTCUTS, ...settings?.keyboardShortcuts, ...change }
    if (settings) set({ settings: { ...settings, keyboardShortcuts } })
    return saveSettings({ keyboardShortcuts })
  }

  return {
    settings: null,
    secrets: {},
    lostKeys: [],

    async saveSettings(change) {
      const patch = keepOwn(get().web, change)
      // With what this window knew, the core can tell its changes from those of others.
      const knownConnectors = patch.mcpServers && get().settings?.mcpServers
      const saved = await api<Settings>('/api/settings', {
        method: 'PUT',
        body: { ...patch, knownConnectors },
      })
      // For all other keys the events may have brought something newer meanwhile.
      const own = Object.fromEntries(Object.keys(patch).map((key) => [key, saved[key as keyof Settings]]))
      set((state) => ({ settings: takeSettings(state, { ...saved, ...state.settings, ...own }) }))
    },

    async updateKeyboardShortcuts(patch) {
      const before = get().settings?.keyboardShortcuts ?? DEFAULT_SHORTCUTS
      try {
        await saveShortcuts({
          ...patch,
          bindings: { ...defaultKeyBindings, ...before.bindings, ...patch.bindings },
        })
      } catch (error) {
        set(({ settings }) => ({ settings: settings && { ...settings, keyboardShortcuts: before } }))
        throw error
      }
    },

    recordCommand(id) {
      if (!id) return
      const others = recentCommandIds(get()).filter((known) => known !== id)
      saveShortcuts({ recent: [id, ...others].slice(0, MAX_RECENT) }).catch(() => {})
    },
  }
}

/** What did not change stays the same record, so that a saved pane width draws nothing else again. */
export const takeSettings = ({ settings, web }: AppState, fresh: Settings): Settings =>
  keepSame(settings, { ...fresh, appearance: sanitizeAppearance(fresh.appearance), ...ownSettings(web) })

type Web = AppState['web']
const keyOf = (web: Web) => `${OWN_SETTINGS}:${web?.user}`
const ownSettings = (web: Web) => isLimitedWebUser(web) && safeJson<Partial<Settings>>(recall(keyOf(web)))

/** Settings are common to an organisation. These its members have for themselves: the browser of each keeps them. */
function keepOwn(web: Web, change: Partial<Settings>): Partial<Settings> {
  if (!isLimitedWebUser(web)) return change
  const { toolsEnabled, verifyDefault } = { ...ownSettings(web), ...change }
  remember(keyOf(web), JSON.stringify({ toolsEnabled, verifyDefault }))
  return { ...change, toolsEnabled: undefined, verifyDefault: undefined }
}

const DEFAULT_SHORTCUTS: ShortcutSettings = { enabled: true, bindings: defaultKeyBindings, recent: [] }

/** The palette's last commands, newest first. */
export const recentCommandIds = ({ settings }: Pick<AppState, 'settings'>): string[] =>
  settings?.keyboardShortcuts?.recent ?? DEFAULT_SHORTCUTS.recent

export const emptyOnboarding: OnboardingState = {
  v: 1,
  startedAt: null,
  dismissedAt: null,
  completedAt: null,
  steps: {},
}

export const currentOnboarding = ({ settings }: Pick<AppState, 'settings'>): OnboardingState =>
  settings?.onboarding ?? emptyOnboarding
