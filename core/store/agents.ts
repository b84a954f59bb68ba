import { mkdirSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { notFound } from '../../common/errors.ts'
import { isId } from '../../common/ids.ts'
import { safeJson } from '../../common/json.ts'
import { DAY } from '../../common/time.ts'
import { breather } from '../system/breather.ts'
import { readText } from '../system/read-text.ts'
import { dropOutlines, Outlines } from './agent-outlines.ts'
import { readData } from './data-file.ts'
import { tellSearch } from './files.ts'
import { maybe, wholeInForm } from './form.ts'
import { ATTACHMENTS, CHECKPOINTS, ID, MODEL, PART, SOURCES, USAGE } from './forms.ts'
import { writeJsonAtomic } from './json.ts'
import { dropResults } from './results.ts'
import type { Store } from './store.ts'

/** What the store needs to know of a background agent; its record holds much more. */
export interface AgentRecord {
  id: string
  status: string
  createdAt: number
  swarmId?: string | null
  parts?: unknown[]
}

interface LoadOptions {
  /** Swarms that still need their agents. */
  swarmIds?: Set<string>
  /** How many of the newest files are never archived. */
  archiveAfter?: number
  archiveDays?: number
}

const AGENT = {
  id: ID,
  name: '',
  task: '',
  model: MODEL,
  tools: [''],
  attachments: ATTACHMENTS,
  status: 'error',
  createdAt: 0,
  startedAt: maybe(0),
  endedAt: maybe(0),
  parts: [PART],
  usage: USAGE,
  role: 'worker',
  sources: SOURCES,
  checkpoints: CHECKPOINTS,
  result: null,
  error: null,
  parentChatId: null,
  swarmId: null,
  swarmName: null,
  area: null,
  focus: null,
}

const UNFINISHED = /"status"\s*:\s*"(?:running|queued|waiting)"|"resume"\s*:\s*true/
const SWARM = /"swarmId"\s*:\s*"([^"]+)"/

const agentFile = (store: Store, id: string) => {
  if (!isId(id)) throw notFound()
  return join(store.agentsDir, `${id}.json`)
}

export function saveAgent(store: Store, agent: AgentRecord) {
  if (store.closed) return
  writeJsonAtomic(agentFile(store, agent.id), agent)
  tellSearch(store, 'agent', agent.id)
}

export function deleteAgent(store: Store, id: string) {
  if (!isId(id)) return
  const file = agentFile(store, id)
  dropResults(store, safeJson<AgentRecord | null>(readText(file), null)?.parts ?? [])
  try {
    rmSync(file, { force: true })
    dropOutlines(store)
  } catch {}
  tellSearch(store, 'agent', id)
}

/**
 * Reads the newest files whole, by the time of their last change. Older ones are judged by their text and
 * parsed only when they may still be needed, so that memory does not grow with the folder.
 * Finished workers of swarms come as outlines.
 */
export function loadAgents<T extends AgentRecord>(
  store: Store,
  limit = 60,
  keep?: (agent: T) => boolean,
  { swarmIds, archiveAfter = Math.max(limit * 5, 2000), archiveDays = 7 }: LoadOptions = {},
): T[] {
  const cutoff = Date.now() - archiveDays * DAY
  // A swarm that is cut through would look smaller than it was.
  const newSwarms = new Set<string>()
  const isOfNewSwarm = ({ swarmId }: T) => !!swarmId && newSwarms.has(swarmId)
  const needed = (text: string) => {
    const swarmId = SWARM.exec(text)?.[1] ?? ''
    return UNFINISHED.test(text) || newSwarms.has(swarmId) || !!swarmIds?.has(swarmId)
  }
  const readWhole = (id: string) =>
    readData<T>(store, agentFile(store, id), AGENT) ?? wholeInForm<T>(AGENT, { id })!
  const outlines = new Outlines<T>(store, AGENT, readWhole)
  const agents: T[] = []
  for (const [place, { id, file, changedAt }] of newestFiles(store.agentsDir).entries()) {
    const isNew = place < 2 * limit
    const agent = outlines.agentOf(id, changedAt, () => {
      const text = readText(file)
      return text !== undefined && (isNew || needed(text)) ? agentIn<T>(store, file, text) : undefined
    })
    if (isNew && agent?.swarmId) newSwarms.add(agent.swarmId)
    if (agent && (isNew || isOfNewSwarm(agent) || !keep || keep(agent))) agents.push(agent)
    else if (place >= archiveAfter && changedAt < cutoff) archive(store, file, new Date(changedAt))
  }
  outlines.save()
  agents.sort((a, b) => b.createdAt - a.createdAt)
  const swarms = new Set(agents.slice(0, limit).flatMap(({ swarmId }) => swarmId ?? []))
  return agents.filter((agent, at) => at < limit || swarms.has(agent.swarmId ?? '') || keep?.(agent))
}

/** Every saved member of one swarm, however old, unless it has moved to the archive. */
export async function loadSwarm<T extends AgentRecord>(store: Store, swarmId: string): Promise<T[]> {
  const members: T[] = []
  const breathe = breather()
  for (const name of await readdir(store.agentsDir)) {
    const file = join(store.agentsDir, name)
    const text = name.endsWith('.json') ? readText(file) : undefined
    const agent = text?.includes(swarmId) ? agentIn<T>(store, file, text) : undefined
    if (agent?.swarmId === swarmId) members.push(agent)
    await breathe()
  }
  return members
}

/** Deletes the saved agents that fit, however old, but none that has work left. */
export async function clearAgents<T extends AgentRecord>(store: Store, fits: (agent: T) => boolean) {
  const breathe = breather()
  for (const name of await readdir(store.agentsDir)) {
    const text = name.endsWith('.json') ? readText(join(store.agentsDir, name)) : undefined
    const agent = text && !UNFINISHED.test(text) ? safeJson<T | null>(text, null) : null
    if (agent && isId(agent.id) && fits(agent)) deleteAgent(store, agent.id)
    await breathe()
  }
}

/** Only a file that is not whole is read again, to be repaired or set aside. */
function agentIn<T>(store: Store, file: string, text: string): T | undefined {
  const agent = wholeInForm<T>(AGENT, safeJson(text, null))
  if (agent) return agent
  try {
    return readData<T>(store, file, AGENT)
  } catch (error) {
    console.error(`${file} is damaged, and could not be set aside.`, error)
  }
}

function newestFiles(folder: string) {
  return readdirSync(folder)
    .filter((name) => name.endsWith('.json'))
    .flatMap((name) => {
      const file = join(folder, name)
      const stat = statSync(file, { throwIfNoEntry: false })
      return stat ? { id: name.slice(0, -'.json'.length), file, changedAt: stat.mtimeMs } : []
    })
    .sort((a, b) => b.changedAt - a.changedAt)
}

function archive(store: Store, file: string, changed: Date) {
  const month = `${changed.getFullYear()}-${String(changed.getMonth() + 1).padStart(2, '0')}`
  const folder = join(store.dir, 'agents-archive', month)
  try {
    mkdirSync(folder, { recursive: true })
    renameSync(file, join(folder, basename(file)))
  } catch {}
}
