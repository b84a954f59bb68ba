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
  /** What the file has, without what has been taken over. */
  #known: Record<string, Entry>
  #entries: Record<string, Entry> = {}
  #isNew = false
  #later: object

  /** `form` is that of a whole agent. */
  constructor(store: Store, form: Record<string, Form>, readWhole: (id: string) => T) {
    this.#store = store
    this.#later = readLater(readWhole)
    const { task, parts, result, sources, ...outline } = form
    const content = safeJson(readText(outlinesFile(store)), {})
    this.#known = wholeInForm({ [EACH]: { changedAt: 0, outline } }, content) ?? {}
  }

  /** The agent, unless its file has changed since. */
  get(id: string, changedAt: number): T | undefined {
    const entry = this.#known[id]
    if (entry?.changedAt !== changedAt || entry.outline.id !== id) return
    delete this.#known[id]
    return this.#enter(entry)
  }

  /** Gives a finished worker as its outline, and any other agent as it is. */
  add(id: string, changedAt: number, record: T): T {
    const agent = record as unknown as Agent
    if (agent.id !== id || !agent.swarmId || isReconciler(agent) || isWorking(agent)) return record
    this.#isNew = true
    const { task, parts, result, sources, ...outline } = { ...agent, area: areaOf(agent) }
    return this.#enter({ changedAt, outline })
  }

  #enter(entry: Entry): T {
    this.#entries[entry.outline.id] = entry
    return Object.setPrototypeOf(entry.outline, this.#later)
  }

  save() {
    if (!this.#isNew && !Object.keys(this.#known).length) return
    try {
      writeJsonAtomic(outlinesFile(this.#store), this.#entries, { indent: 0 })
    } catch (error) {
      console.error('The next start has to read all agents again:', error)
    }
  }
}

/** A prototype with the missing fields: all become an agent's own when one of them is asked for, or set. */
function readLater(readWhole: (id: string) => object): object {
  const own = (agent: Agent, field: string, value: unknown) =>
    Object.defineProperty(agent, field, { value, writable: true, enumerable: true, configurable: true })
  const fill = (agent: Agent) => {
    const whole = readWhole(agent.id) as Agent
    for (const field of READ_LATER) own(agent, field, whole[field])
  }
  const accessor = (field: (typeof READ_LATER)[number]): PropertyDescriptor & ThisType<Agent> => ({
    get() {
      fill(this)
      return this[field]
    },
    set(value) {
      fill(this)
      own(this, field, value)
    },
  })
  return Object.defineProperties({}, Object.fromEntries(READ_LATER.map((field) => [field, accessor(field)])))
}
