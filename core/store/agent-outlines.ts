import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { type Agent, isReconciler, isWorking } from '../../common/agents/agent.ts'
import { areaOf } from '../../common/agents/graph.ts'
import { safeJson } from '../../common/json.ts'
import { readText } from '../system/read-text.ts'
import { EACH, type Form, wholeInForm } from './form.ts'
import { writeJsonAtomic } from './json.ts'
import type { Store } from './store.ts'

const READ_LATER = ['task', 'parts', 'result', 'sources'] as const

interface Entry {
  /** Of the agent's file. After any other change there, the outline is of no use. */
  changedAt: number
  outline: { id: string }
}

/** Whether the agent's longer fields still lie on the disk alone. A copy of it made with `...` lacks them. */
export const isOutline = (agent: Agent) => !Object.hasOwn(agent, 'parts')

const outlinesFile = (store: Store) => join(store.dir, 'agent-outlines.json')

/** What the person deletes must not stay here either. */
export const dropOutlines = (store: Store) => rmSync(outlinesFile(store), { force: true })

/**
 * Of a swarm's finished workers, of which there may be thousands, only what a list shows is loaded: the rest is read
 * from an agent's own file at its first use. The outlines lie together in one file, so that a start reads none of the
 * others. It may be missing: then it is made again.
 */
export class Outlines<T extends object> {
  #store: Store
  /** What the file has, and what it should have. */
  #saved: Record<string, Entry>
  #entries: Record<string, Entry> = {}
  #later: object

  /** `form` is that of a whole agent. */
  constructor(store: Store, form: Record<string, Form>, readWhole: (id: string) => T) {
    this.#store = store
    this.#later = readLater(readWhole)
    const { task, parts, result, sources, ...outline } = form
    const content = safeJson(readText(outlinesFile(store)), {})
    this.#saved = wholeInForm({ [EACH]: { changedAt: 0, outline } }, content) ?? {}
  }

  /** A finished worker as its outline, for which the agent is read only when its file has changed. Any other as it is. */
  agentOf(id: string, changedAt: number, read: () => T | undefined): T | undefined {
    let entry = this.#saved[id]
    if (entry?.changedAt !== changedAt || entry.outline.id !== id) {
      const record = read()
      const agent = record as Agent | undefined
      if (agent?.id !== id || !agent.swarmId || isReconciler(agent) || isWorking(agent)) return record
      const { task, parts, result, sources, ...outline } = { ...agent, area: areaOf(agent) }
      entry = { changedAt, outline }
    }
    this.#entries[id] = entry
    return Object.setPrototypeOf(entry.outline, this.#later)
  }

  save() {
    const ids = Object.keys({ ...this.#saved, ...this.#entries })
    if (ids.every((id) => this.#saved[id] === this.#entries[id])) return
    try {
      writeJsonAtomic(outlinesFile(this.#store), this.#entries, { indent: 0 })
    } catch (error) {
      console.error('The next start has to read all agents again:', error)
    }
  }
}

/** A prototype with the missing fields: all become an agent's own when one of them is asked for, or set. */
function readLater(readWhole: (id: string) => object): object {
  const fill = (agent: Agent): Agent => {
    const { task, parts, result, sources } = readWhole(agent.id) as Agent
    Object.setPrototypeOf(agent, Object.prototype)
    return Object.assign(agent, { task, parts, result, sources })
  }
  const accessors = READ_LATER.map((field): [string, PropertyDescriptor & ThisType<Agent>] => [
    field,
    {
      get() {
        return fill(this)[field]
      },
      set(value) {
        fill(this)[field] = value
      },
    },
  ])
  return Object.defineProperties({}, Object.fromEntries(accessors))
}
