import { existsSync, readFileSync, renameSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { App } from '../../common/app.ts'
import { uid } from '../../common/ids.ts'
import type { OutboxItem } from '../../common/outbox.ts'
import { errorText } from '../../common/text.ts'
import { runTool } from '../loop/run-tool.ts'
import { writeJsonAtomic } from '../store/json.ts'

declare module '../../common/app.ts' {
  interface App {
    outbox: Outbox
  }
}

type NewOutboxItem = Pick<OutboxItem, 'kind'> &
  Partial<Pick<OutboxItem, 'id' | 'chatId' | 'payload' | 'owner'>>

/**
 * Carries an item out and fails when that does not succeed. One that has to wait for the person calls
 * `setAside`, and the items behind it go on.
 */
export type OutboxHandler = (item: OutboxItem, setAside: () => void) => Promise<unknown>

const DRAIN_EVERY = 2000
const REMEMBERED = 500
/** Milliseconds to the next try, by failed attempts; the last one holds for all that follow. */
const BACKOFF_MS = [0, 5000, 15_000, 60_000]

/** Names an item among those of everybody: people choose their ids for themselves. */
const outboxKey = ({ id, owner }: Pick<OutboxItem, 'id' | 'owner'>) => (owner ? `${owner} ${id}` : id)

/** Actions that the person took while offline. They outlast a crash and go out in order. */
export class Outbox {
  app: App
  file: string
  items: OutboxItem[] = []
  /** Keys of the items that have gone out. */
  done: Set<string>
  /** What the interface last said. */
  online = true
  handler: OutboxHandler | undefined
  draining = false
  timer: NodeJS.Timeout | undefined

  constructor(app: App, { file = join(app.store.dir, 'outbox.json') } = {}) {
    this.app = app
    this.file = file
    const saved = readQueue(file)
    this.done = new Set(saved.done)
    // What a crash left on its way is tried again.
    for (const item of saved.items)
      this.items.push(item.status === 'sending' ? { ...item, status: 'waiting', nextAt: 0 } : item)
  }

  /** The item, or the one that waits under this id already; nothing when that has gone out. */
  enqueue({ id = uid('ob_'), kind, chatId = null, payload = {}, owner = null }: NewOutboxItem) {
    const key = outboxKey({ id, owner })
    if (this.done.has(key)) return
    const waiting = this.items.find((item) => outboxKey(item) === key)
    if (waiting) return waiting

    const last = Math.max(0, ...this.items.map((item) => item.createdAt))
    const item: OutboxItem = {
      id,
      kind,
      chatId,
      payload,
      owner,
      attempts: 0,
      nextAt: 0,
      // Items change places by swapping this, so no two may share it.
      createdAt: Math.max(Date.now(), last + 1),
      status: 'waiting',
    }
    this.items.push(item)
    this.changed()
    this.drain()
    return item
  }

  /** In the order in which they go out; with an owner, only theirs. */
  list(owner?: string | null): OutboxItem[] {
    const items = owner ? this.items.filter((item) => item.owner === owner) : this.items
    return items.toSorted((a, b) => a.createdAt - b.createdAt)
  }

  cancel(id: string, owner?: string | null): boolean {
    const item = this.find(id, owner)
    if (item) this.remove(item)
    return !!item
  }

  /** Changes places with the neighbour that the caller sees: `up`, else down. */
  move(id: string, direction: string, owner?: string | null): boolean {
    const item = this.find(id, owner)
    if (!item) return false
    const seen = this.list(owner)
    const neighbour = seen[seen.indexOf(item) + (direction === 'up' ? -1 : 1)]
    if (!neighbour) return true
    const { createdAt } = item
    item.createdAt = neighbour.createdAt
    neighbour.createdAt = createdAt
    this.changed()
    return true
  }

  edit(id: string, text: string | undefined, owner?: string | null): boolean {
    const item = this.find(id, owner)
    if (!item) return false
    item.payload.text = text ?? ''
    this.changed()
    return true
  }

  setOnline(on: boolean): void {
    const back = on && !this.online
    this.online = on
    this.announce()
    if (back) this.drain()
  }

  start(): void {
    if (this.timer) return
    this.timer = setInterval(() => this.drain(), DRAIN_EVERY).unref()
    this.drain()
  }

  stop(): void {
    clearInterval(this.timer)
    this.timer = undefined
  }

  /** One pass over what is due. It ends at the first failure; later items overtake that one in the next pass. */
  async drain(): Promise<void> {
    if (!this.maySend() || this.draining || !this.handler) return
    this.draining = true
    try {
      const due = this.list().filter((item) => item.status === 'waiting' && item.nextAt <= Date.now())
      for (const item of due) {
        if (!this.maySend()) return
        if (!this.items.includes(item)) continue
        const { promise: aside, resolve: setAside } = Promise.withResolvers<true>()
        const went = await Promise.race([this.carryOut(item, this.handler, () => setAside(true)), aside])
        if (!went) return
      }
    } catch (error) {
      console.error('The outbox could not be worked off:', error)
    } finally {
      this.draining = false
    }
  }

  /** What went out while the program ends would be remembered as sent and be lost. */
  maySend(): boolean {
    return this.online && !this.app.restarting
  }

  async carryOut(item: OutboxItem, handler: OutboxHandler, setAside: () => void): Promise<boolean> {
    try {
      item.status = 'sending'
      this.changed()
      await handler(item, setAside)
      this.done.add(outboxKey(item))
      // The newest are enough: nobody sends an old item again.
      if (this.done.size > REMEMBERED) this.done.delete(this.done.values().next().value!)
      this.remove(item)
      return true
    } catch (error) {
      console.error(`The waiting ${item.kind} ${item.id} did not go out: ${errorText(error)}`)
      item.attempts++
      item.status = 'waiting'
      item.nextAt = Date.now() + BACKOFF_MS[Math.min(item.attempts, BACKOFF_MS.length - 1)]
      this.changed()
      return false
    }
  }

  find(id: string, owner?: string | null): OutboxItem | undefined {
    return this.items.find((item) => item.id === id && (!owner || item.owner === owner))
  }

  remove(item: OutboxItem): void {
    this.items = this.items.filter((other) => other !== item)
    this.changed()
  }

  changed(): void {
    const content = { items: this.items, done: [...this.done] }
    writeJsonAtomic(this.file, content, { indent: 0, flush: true })
    this.announce()
  }

  announce(): void {
    this.app.events.emit('outbox', { items: this.list(), online: this.online })
  }
}

function readQueue(file: string): { items: OutboxItem[]; done: string[] } {
  if (!existsSync(file)) return { items: [], done: [] }
  try {
    const { items, done } = JSON.parse(readFileSync(file, 'utf8'))
    return { items: Array.isArray(items) ? items : [], done: Array.isArray(done) ? done : [] }
  } catch {
    const aside = join(dirname(file), `outbox.corrupt-${Date.now()}.json`)
    renameSync(file, aside)
    console.error(`${file} is damaged. It was set aside as ${aside}.`)
    return { items: [], done: [] }
  }
}

const HANDLERS: Record<OutboxItem['kind'], (app: App, ...rest: Parameters<OutboxHandler>) => unknown> = {
  // The id keeps a message that a crash sends twice from showing twice.
  'chat-send': (app, { chatId, payload, id }) => app.chats.send(chatId ?? '', { ...payload, clientId: id }),

  'agent-start': (app, item) => {
    if (!app.agents) throw new Error('Agents are not available here.')
    const { payload, chatId, owner } = item
    const outboxId = outboxKey(item)
    // A crash may have come between its start and the end of the item.
    if (app.agents.list().some((agent) => agent.outboxId === outboxId)) return
    return app.agents.spawn({ ...payload, parentChatId: chatId, owner: owner ?? payload.owner, outboxId })
  },

  tool: (app, { payload, chatId, owner }, setAside) => {
    const tool = app.tools.forMain().find((tool) => tool.name === payload.name)
    if (!tool) throw new Error(`No tool ${payload.name}`)
    // Whoever says no has settled it: the item leaves the queue like one that went out.
    return runTool(app, tool, payload.args ?? {}, { chatId, owner }, setAside)
  },
}

/** What the application does with each kind of item. */
export function defaultOutboxHandler(app: App): OutboxHandler {
  return async (item, setAside) => {
    if (!Object.hasOwn(HANDLERS, item.kind)) throw new Error(`Unknown outbox kind ${item.kind}`)
    await HANDLERS[item.kind](app, item, setAside)
  }
}
