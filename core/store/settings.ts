import { join } from 'node:path'
import { sanitizeAppearance } from '../../common/appearance.ts'
import type { McpServerConfig } from '../../common/connectors.ts'
import { getDashboardLayout } from '../../common/dashboard.ts'
import { normalizeEntry } from '../../common/memory.ts'
import { MODEL_REF } from '../../common/models/shapes.ts'
import { isRecord, recordOf } from '../../common/records.ts'
import type { MemoryEntry, Settings } from '../../common/settings.ts'
import { hasShape, is, isTooDeep, type Shape } from '../../common/shape.ts'
import { holdsKeys, putKeysAway } from './connector-keys.ts'
import { stillTrusted } from './connector-trust.ts'
import { readData, repair } from './data-file.ts'
import { DEFAULT_SETTINGS, fresh } from './default-settings.ts'
import { writeJsonAtomic } from './json.ts'
import { migrate } from './migrations.ts'
import { SETTING_SHAPES } from './setting-table.ts'
import type { Store } from './store.ts'

const settingsFile = (store: Store) => join(store.dir, 'settings.json')

/** Reads the settings. Unless it is damaged, the file stays as it is: what was migrated reaches it with the next save. */
export function openSettings(store: Store): Settings {
  const file = settingsFile(store)
  const content = Object.entries(readData<object>(store, file, is.record({})) ?? {})
  const usable = content.filter(([, value]) => !isTooDeep(value))
  const saved: Record<string, unknown> = Object.fromEntries(usable)
  const settings = { ...structuredClone(DEFAULT_SETTINGS), ...structuredClone(saved) } as Settings
  migrate(settings, saved.settingsVersion)
  completeSettings(settings, saved)
  const damaged = resetWrongKinds(settings) || usable.length < content.length
  if (store.tenant) restrictToOrganisation(settings, saved)
  if (damaged) repair(store, file, () => writeJsonAtomic(file, settings))
  return settings
}

/** Whether any setting was of a kind that would break its readers. */
function resetWrongKinds(settings: Settings): boolean {
  const keys = Object.keys(SETTING_SHAPES) as (keyof Settings)[]
  const wrong = keys.filter((key) => key in settings && !hasShape(SETTING_SHAPES[key], settings[key]))
  for (const key of wrong) {
    Object.assign(settings, { [key]: soundPart(SETTING_SHAPES[key], settings[key], fresh(key)) })
  }
  return wrong.length > 0
}

/** The good entries of a list, the good fields of a record, and the default for all else. */
function soundPart(shape: Shape, value: unknown, standard: unknown): unknown {
  if (Array.isArray(value) && shape.isKind(value)) return value.filter((item) => hasShape(shape, [item]))
  if (!isRecord(value) || !isRecord(standard) || shape === MODEL_REF) return standard
  const good = Object.entries(value).filter(([key, field]) => hasShape(shape, { ...standard, [key]: field }))
  return { ...standard, ...Object.fromEntries(good) }
}

/** Fills what is missing inside the records, and repairs what would break its readers. */
function completeSettings(settings: Settings, saved: Record<string, unknown>) {
  const now = Date.now()

  for (const key of ['language', 'replyLanguage'] as const)
    if (typeof settings[key] !== 'string') settings[key] = 'auto'
  for (const key of ['compaction', 'onboarding', 'quickAsk'] as const)
    if (!isRecord(settings[key])) Object.assign(settings, { [key]: fresh(key) })
  for (const key of ['diagrams', 'presence', 'approvalPolicy', 'hermes', 'windowsTaskbar'] as const)
    Object.assign(settings, { [key]: { ...fresh(key), ...recordOf(saved[key]) } })

  settings.memory = (Array.isArray(settings.memory) ? settings.memory : [])
    .map((entry) => normalizeEntry(entry, now))
    .filter((entry): entry is MemoryEntry => entry !== null)
  settings.usageBudget = {
    monthlyCost: Number(settings.usageBudget?.monthlyCost) || 0,
    monthlyTokens: Number(settings.usageBudget?.monthlyTokens) || 0,
  }
  settings.appearance = sanitizeAppearance(settings.appearance)

  const web = fresh('web')!
  settings.web = {
    ...web,
    ...recordOf(settings.web),
    // The link to the web app outlives the migration that resets the rest.
    link: { ...web.link, ...recordOf(recordOf(saved.web).link) },
  }

  const { layoutsByOwner } = recordOf(saved.dashboard)
  settings.dashboard = getDashboardLayout(settings.dashboard)
  if (layoutsByOwner) Object.assign(settings.dashboard, { layoutsByOwner })

  const shortcuts = { ...fresh('keyboardShortcuts'), ...recordOf(saved.keyboardShortcuts) }
  if (!isRecord(shortcuts.bindings)) shortcuts.bindings = {}
  if (!Array.isArray(shortcuts.recent)) shortcuts.recent = []
  settings.keyboardShortcuts = shortcuts

  const connectors: McpServerConfig[] = Array.isArray(saved.mcpServers) ? settings.mcpServers : []
  const missing = fresh('mcpServers').filter(
    (builtin) => builtin.builtin && !connectors.some((known) => known?.id === builtin.id),
  )
  settings.mcpServers = [...missing, ...connectors]
}

/** An organisation reaches nothing of this PC, and only models of the model router. */
function restrictToOrganisation(settings: Settings, saved: Record<string, unknown>) {
  delete settings.web
  delete settings.windowsTaskbar
  settings.localServers = []
  if (!saved.mcpServers) for (const connector of settings.mcpServers) connector.enabled = false
  settings.mcpServers = settings.mcpServers.filter((connector) => connector?.type === 'http')
  for (const key of ['chatModel', 'agentModel', 'titleModel'] as const)
    if (settings[key]?.provider !== 'openrouter') settings[key] = fresh(key)
}

/** Keys that were written into the file move to the secrets, once those are loaded. */
export function takeKeysOutOfFile(store: Store): void {
  const list = store.settings.mcpServers
  try {
    if (!list.some(holdsKeys)) return
    // Whether or not the file can be written, they leave the settings.
    store.settings.mcpServers = putKeysAway(store, list, list)
    saveSettings(store)
  } catch (error) {
    console.error("The connectors' keys could not be moved out of settings.json:", error)
  }
}

/** All or nothing: after a failed save the window shows the old values, so they have to hold as well. */
export function saveSettings(store: Store, patch?: Partial<Settings> | null): Settings {
  const { settings } = store
  const before = { ...settings }
  // As a key from outside, `__proto__` would give the settings another prototype.
  const { __proto__: _, ...given } = { ...patch } as Record<string, unknown>
  if (patch?.mcpServers) {
    const connectors = putKeysAway(store, patch.mcpServers, settings.mcpServers)
    given.mcpServers = connectors
    given.alwaysAllow ??= stillTrusted(settings.alwaysAllow, settings.mcpServers, connectors)
  }
  Object.assign(settings, given)
  settings.appearance = sanitizeAppearance(settings.appearance)
  try {
    writeJsonAtomic(settingsFile(store), settings)
  } catch (error) {
    for (const key in settings) if (!(key in before)) delete settings[key as keyof Settings]
    Object.assign(settings, before)
    throw error
  }
  return settings
}
