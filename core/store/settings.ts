import { join } from 'node:path'
import { sanitizeAppearance } from '../../common/appearance.ts'
import { getDashboardLayout } from '../../common/dashboard.ts'
import { normalizeEntry } from '../../common/memory.ts'
import { isRecord } from '../../common/records.ts'
import type { ConnectorConfig, MemoryEntry, Settings } from '../../common/settings.ts'
import { DEFAULT_SETTINGS, fresh } from './default-settings.ts'
import { readJson, writeJsonAtomic } from './json.ts'
import { migrate } from './migrations.ts'
import type { Store } from './store.ts'

const settingsFile = (store: Store) => join(store.dir, 'settings.json')

/** Reads the settings. The file stays as it is: what was migrated reaches it with the next save. */
export function openSettings(store: Store): Settings {
  const content = readJson<unknown>(settingsFile(store), {})
  const saved = isRecord(content) ? content : {}
  const settings = { ...structuredClone(DEFAULT_SETTINGS), ...structuredClone(saved) } as Settings
  migrate(settings, saved.settingsVersion)
  completeSettings(settings, saved)
  if (store.tenant) restrictToOrganisation(settings, saved)
  return settings
}

/** Fills what is missing inside the records, and repairs what would break its readers. */
function completeSettings(settings: Settings, saved: Record<string, unknown>) {
  const now = Date.now()
  const record = (value: unknown) => (isRecord(value) ? value : {})

  for (const key of ['language', 'replyLanguage'] as const)
    if (typeof settings[key] !== 'string') settings[key] = 'auto'
  for (const key of ['compaction', 'onboarding', 'quickAsk'] as const)
    if (!isRecord(settings[key])) Object.assign(settings, { [key]: fresh(key) })
  for (const key of ['diagrams', 'presence', 'approvalPolicy', 'hermes', 'windowsTaskbar'] as const)
    Object.assign(settings, { [key]: { ...fresh(key), ...record(saved[key]) } })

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
    ...record(settings.web),
    // The link to the web app outlives the migration that resets the rest.
    link: { ...web.link, ...record(record(saved.web).link) },
  }

  const { layoutsByOwner } = record(saved.dashboard)
  settings.dashboard = getDashboardLayout(settings.dashboard)
  if (layoutsByOwner) Object.assign(settings.dashboard, { layoutsByOwner })

  const shortcuts = { ...fresh('keyboardShortcuts'), ...record(saved.keyboardShortcuts) }
  if (!isRecord(shortcuts.bindings)) shortcuts.bindings = {}
  if (!Array.isArray(shortcuts.recent)) shortcuts.recent = []
  settings.keyboardShortcuts = shortcuts

  const connectors: ConnectorConfig[] = Array.isArray(saved.mcpServers) ? settings.mcpServers : []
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

export function saveSettings(store: Store, patch?: Partial<Settings> | null): Settings {
  const { settings } = store
  Object.assign(settings, patch)
  settings.appearance = sanitizeAppearance(settings.appearance)
  writeJsonAtomic(settingsFile(store), settings)
  return settings
}
