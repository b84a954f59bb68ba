import { totalmem } from 'node:os'
import type { App } from '../../common/app.ts'
import type {
  InstalledModel,
  LocalModelsReport,
  LocalServerListing,
} from '../../common/models/local-models.ts'
import { errorText } from '../../common/text.ts'
import { change, chooseServer, isOllamaServer, nativeBase, readFrom, requireOllama } from './ollama.ts'
import { serverUrl } from './providers.ts'
import { emitChange, getJobs } from './pull.ts'

const GB = 1e9

/** What one local server has installed; a server that does not answer is reported as down. */
export async function listInstalled(app: App, serverId?: string): Promise<LocalServerListing> {
  const server = chooseServer(app, serverId)
  const listing: LocalServerListing = {
    server: null,
    managed: false,
    installed: [],
    totalGb: 0,
    running: [],
    down: false,
    totalMemGb: totalmem() / GB,
  }
  if (!server) return { ...listing, down: true }
  const managed = isOllamaServer(server)
  listing.server = { id: server.id, name: server.name, url: server.url, ollama: managed }
  listing.managed = managed
  try {
    if (!managed) {
      const { data, models } = await readFrom(app, server, `${serverUrl(server)}/models`)
      return { ...listing, installed: (data ?? models ?? []).map(describeForeign) }
    }
    const [tags, ps] = await Promise.all([
      readFrom(app, server, `${nativeBase(server)}/api/tags`),
      readFrom(app, server, `${nativeBase(server)}/api/ps`).catch(() => ({})),
    ])
    const running: string[] = (ps.models ?? []).map((model: { name: string }) => model.name)
    const installed: InstalledModel[] = (tags.models ?? []).map((model: any) => describe(model, running))
    const totalGb = installed.reduce((sum, model) => sum + (model.sizeGb ?? 0), 0)
    return { ...listing, installed, totalGb, running }
  } catch (error) {
    return { ...listing, down: true, error: errorText(error) }
  }
}

function describe(model: any, running: string[]): InstalledModel {
  return {
    name: model.name,
    sizeGb: model.size ? model.size / GB : null,
    size: model.size ?? 0,
    digest: model.digest ?? '',
    modified: model.modified_at ?? model.modified ?? null,
    loaded: running.includes(model.name),
    managed: true,
  }
}

const describeForeign = (model: { id?: string; name?: string }): InstalledModel => ({
  name: model.id ?? model.name ?? '',
  sizeGb: null,
  loaded: false,
  managed: false,
})

export async function listAll(app: App): Promise<LocalModelsReport> {
  const known = app.store.settings.localServers.filter(serverUrl)
  // Each that is down takes seconds to say so.
  const servers = await Promise.all(known.map((server) => listInstalled(app, server.id)))
  const diskGb = servers.reduce((sum, server) => sum + server.totalGb, 0)
  return { servers, diskGb, totalMemGb: totalmem() / GB, jobs: getJobs() }
}

export async function deleteModel(
  app: App,
  { server: serverId, name }: { server?: string; name: string },
): Promise<{ ok: true; name: string; server: string }> {
  const server = requireOllama(app, serverId, 'Only Ollama models can be deleted here.')
  await change(app, server, 'Delete', ['DELETE', '/api/delete'], { name })
  await app.models.listLocal()
  emitChange(app, { action: 'deleted', name })
  return { ok: true, name, server: server.id }
}

export async function unloadModel(
  app: App,
  { server: serverId, model }: { server?: string; model: string },
): Promise<{ ok: true; model: string; server: string }> {
  const server = requireOllama(app, serverId, 'Only Ollama models can be unloaded here.')
  // Generating nothing and keeping it for no time at all is how such a server lets go of a model.
  const nothing = { model, keep_alive: 0, stream: false }
  await change(app, server, 'Unload', ['POST', '/api/generate'], nothing)
  emitChange(app, { action: 'unloaded', model })
  return { ok: true, model, server: server.id }
}
