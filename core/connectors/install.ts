import { mkdir } from 'node:fs/promises'
import type { InstallResult, McpServerConfig } from '../../common/connectors.ts'
import { StatusError } from '../../common/errors.ts'
import { catalogEntry, documentsFolder } from './catalog.ts'
import type { McpManager } from './mcp-manager.ts'
import { runtimeCheck } from './runtimes.ts'

const DESKTOP_ONLY = 'Local (stdio) connectors are desktop only and cannot be added in web mode.'

/**
 * Saves, connects and probes. A connector that needs a sign-in is saved too, and waits for the person. Without a
 * key, one that is saved already stays.
 */
export async function installFromCatalog(
  manager: McpManager,
  catalogId: string,
  key = '',
): Promise<InstallResult> {
  const { store, events, tenant } = manager.app
  const entry = catalogEntry(catalogId)
  if (!entry) throw new StatusError(404, `Unknown connector ${catalogId}`)
  const { id, name, transport: type, url, command, args = [], keyHeader } = entry
  if (tenant && type === 'stdio') return { ok: false, error: DESKTOP_ONLY, missingRuntime: false }
  const { missing, hint } = await runtimeCheck(entry)
  if (missing.length) return { ok: false, error: hint, hint, missingRuntime: true, missing }
  if (args.some((argument) => argument.startsWith(documentsFolder())))
    await mkdir(documentsFolder(), { recursive: true })

  const way = type === 'http' ? { url } : { command, args }
  const cfg: McpServerConfig = { id, name, type, ...way, enabled: true, builtin: false }
  const list = store.settings.mcpServers
  const at = list.findIndex((known) => known.id === id)
  const installed = { ...list[at], ...cfg }
  if (keyHeader) installed.headers = { ...installed.headers, [keyHeader]: key }
  const mcpServers = at < 0 ? [...list, installed] : list.with(at, installed)
  // An open window that did not hear of it would save its old list over this one.
  events.emit('settings', store.saveSettings({ mcpServers }))

  const status = await manager.connect(id, false)
  const probe = await manager.probe(id)
  return { ok: probe.ok, cfg, status, probe }
}
