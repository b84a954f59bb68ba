import { type Agent, isWorking } from '../../common/agents/agent.ts'
import type { App } from '../../common/app.ts'
import { StatusError } from '../../common/errors.ts'
import { maySee } from '../../common/owners.ts'
import { is } from '../../common/shape.ts'
import type { SignupItem } from '../../common/signups.ts'
import { DAY } from '../../common/time.ts'
import { type DataFile, listFile } from '../store/data-file.ts'
import { normalizeItem, patched, type SignupInput, withStatus } from './item.ts'
import { buildSignupTask } from './task.ts'

/** A web user; nobody for the host, who sees all. */
type Owner = string | null | undefined

/** An agent may wait for its person over a weekend. No timer holds more. */
const WATCH_TIME = 24 * DAY
const RESULT_NOTED = 300
const UNDER_WAY = ['working', 'waiting for you', 'waiting']
/** Statuses that say nothing yet of how the sign-up went. */
const UNSETTLED = ['queued', ...UNDER_WAY]

export const NOT_IN_PRIVATE = 'The sign-up queue is not changed from private chats.'
const ASK_TO_SUBMIT =
  "That would have sent the form, so nothing was sent. Only signup_submit sends it, after the person's Allow. If they have said Deny, stop and report."
export const noSuchSignup = (id: string) => new Error(`No such sign-up ${id}`)

/** The sites that still need an account, each with the agent that fills in its form. */
export class SignupQueue {
  #app: App
  #file: DataFile<object[]>
  /** Newest first. */
  #items: SignupItem[]
  /** Includes agents whose item was removed or started again: they may still be at work. */
  #agentIds: Set<string | null>

  constructor(app: App) {
    this.#app = app
    this.#file = listFile(app.store, 'signups.json', is.record({}), { wrappedIn: ['items'] })
    this.#items = this.#file.read().map((record) => normalizeItem({ ...record }))
    this.#agentIds = new Set(this.#items.map((item) => item.agentId))
  }

  list(owner?: Owner): SignupItem[] {
    return structuredClone(this.#items.filter((item) => maySee(item, owner)))
  }

  get(id: string, owner?: Owner): SignupItem | null {
    return structuredClone(this.#find(id, owner) ?? null)
  }

  /** Without an `owner`, the input may name one. */
  add(input: SignupInput, owner?: Owner): SignupItem {
    const { id, createdAt, updatedAt, history, ...given } = input
    const item = normalizeItem(owner === undefined ? given : { ...given, owner })
    if (!item.site) throw new Error('site is required')
    this.#keep([item, ...this.#items])
    return structuredClone(item)
  }

  update(id: string, patch: SignupInput, owner?: Owner): SignupItem | null {
    return this.#change(id, owner, (item) => patched(item, patch))
  }

  setStatus(id: string, status: unknown, note: unknown): SignupItem | null {
    return this.#change(id, null, (item) => withStatus(item, status, note))
  }

  remove(id: string, owner?: Owner): boolean {
    const item = this.#find(id, owner)
    if (item) this.#keep(this.#items.filter((other) => other !== item))
    return !!item
  }

  /** Starts an agent for the item, also when it has one already. */
  start(id: string, { owner, chatId }: { owner?: Owner; chatId?: string | null } = {}): SignupItem {
    const item = this.#find(id, owner)
    if (!item) throw noSuchSignup(id)
    // What the sign-up's agent reports would be written into the file.
    if (this.#app.store.leavesNoTrace(chatId)) throw new StatusError(400, NOT_IN_PRIVATE)
    const { id: agentId } = this.#app.agents.spawn({
      name: `Sign-up: ${item.site}`,
      task: buildSignupTask(item),
      tools: ['browser', 'web', 'signups'],
      parentChatId: chatId,
      owner: owner || item.owner,
    })
    this.#agentIds.add(agentId)
    this.#watch(id, agentId)
    return this.update(id, { agentId, status: 'working', statusNote: 'Sign-up agent started' })!
  }

  /** What the agent of a sign-up is told when it sends a form without asking. Other agents may do so. */
  formRefusal(agentId: string | null | undefined): string | undefined {
    return agentId && this.#agentIds.has(agentId) ? ASK_TO_SUBMIT : undefined
  }

  /** At the start: follows the agents that go on, and notes the end of those that ended just before a kill. */
  watchAgain(): void {
    for (const { id, agentId, status, updatedAt } of this.#items) {
      const agent = agentId && this.#app.agents.get(agentId)
      // Whoever has changed the item since that end knows of it.
      const isMissed = agent ? (agent.endedAt ?? 0) > updatedAt : status === 'working'
      if (agentId && ((agent && isWorking(agent)) || (isMissed && UNDER_WAY.includes(status))))
        this.#watch(id, agentId)
    }
  }

  #watch(id: string, agentId: string): void {
    const { agents } = this.#app
    agents
      .wait([agentId], WATCH_TIME)
      .then(() => {
        const item = this.#find(id)
        // Started again, the item is another agent's.
        const ending = item?.agentId === agentId && endingOf(item, agents.get(agentId))
        if (ending) this.setStatus(id, ...ending)
      })
      .catch((error) => console.error('The end of a sign-up could not be noted:', error))
  }

  #find = (id: string, owner?: Owner) => this.#items.find((item) => item.id === id && maySee(item, owner))

  #change(id: string, owner: Owner, change: (item: SignupItem) => SignupItem): SignupItem | null {
    const item = this.#find(id, owner)
    if (!item) return null
    this.#keep(this.#items.with(this.#items.indexOf(item), change(item)))
    return this.get(id)
  }

  #keep(items: SignupItem[]): void {
    this.#file.write(items)
    this.#items = items
    this.#app.events.emit('signup.updated', { items: this.list() })
  }
}

/** What the end of its agent makes of an item; nothing when it stays as it is. */
function endingOf(item: SignupItem, agent: Agent | undefined): [status: string, note: string] | undefined {
  const isUnsettled = UNSETTLED.includes(item.status)
  // The agent was removed at work. Left `working`, the item could never be started again in the panel.
  if (!agent) return isUnsettled ? ['blocked', 'Sign-up agent stopped'] : undefined
  if (isWorking(agent)) return
  if (agent.status === 'error') return ['blocked', agent.error || 'Sign-up agent failed']
  if (agent.status !== 'done') return ['blocked', agent.error || 'Sign-up agent stopped']
  if (!isUnsettled) return
  const report = agent.result?.slice(0, RESULT_NOTED) || 'Sign-up agent finished'
  return [wasTurnedDown(agent) ? 'blocked' : 'done', report]
}

/** After a Deny or a Skip the agent stops and reports, as it was told to: it is done, but the sign-up is not. */
const wasTurnedDown = ({ parts }: Agent) =>
  parts.filter((part) => part.type === 'tool').findLast(({ risk }) => risk === 'submit' || risk === 'handoff')
    ?.status === 'denied'
