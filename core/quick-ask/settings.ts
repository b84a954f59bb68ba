import { normalizeQuickAsk, type QuickAskSaved, type QuickAskSettings } from '../../common/quick-ask.ts'
import { SETTINGS_SECRETS } from '../store/secret-slots.ts'
import type { QuickAskManager } from './quick-ask-manager.ts'
import { applyShortcut } from './shortcut.ts'

const isFlag = (value: unknown) => typeof value === 'boolean'

/** What a patch may set, and to what. */
const TAKEN: Record<keyof QuickAskSettings, (value: unknown) => boolean> = {
  enabled: isFlag,
  shortcut: (value) => typeof value === 'string' && value.trim() !== '',
  openOnStartup: isFlag,
  lastDraft: (value) => typeof value === 'string',
  lastChatId: (value) => value !== undefined,
  recentChatIds: Array.isArray,
}

export async function saveSettings(
  manager: QuickAskManager,
  patch: Record<string, unknown>,
  member?: string,
): Promise<QuickAskSaved> {
  const taken = Object.entries(TAKEN).filter(([key, fits]) => fits(patch[key]))
  const change = Object.fromEntries(taken.map(([key]) => [key, patch[key]]))
  const before = manager.settings().shortcut
  writeSettings(manager, change, member)

  const isRefused = ('enabled' in change || 'shortcut' in change) && !(await applyShortcut(manager))
  if (isRefused) writeSettings(manager, { shortcut: manager.registered ?? before }, member)
  manager.announce()
  const { conflict, registered } = manager
  return { settings: manager.settings(member), conflict: isRefused ? conflict : null, registered }
}

const SECRET_SLOTS = [...SETTINGS_SECRETS, 'webSecret', 'hermesKey', 'mediaApiToken', 'webLinkToken']
const namesSecret = (key: string) => SECRET_SLOTS.includes(key) || /^(serverKey|vault):/.test(key)

export function writeSettings(manager: QuickAskManager, change: object, member?: string): void {
  const { store } = manager.app
  const changed = normalizeQuickAsk({ ...manager.settings(member), ...change })
  const { enabled, shortcut, openOnStartup, ...personal } = changed
  if (member) manager.personal.set(member, personal)
  const quickAsk = member ? { ...manager.settings(), enabled, shortcut, openOnStartup } : changed

  // The whole file is written with every pause in typing: a key that strayed among the settings stays out.
  for (const key of Object.keys(store.settings))
    if (namesSecret(key)) Reflect.deleteProperty(store.settings, key)
  store.saveSettings({ quickAsk })
}
