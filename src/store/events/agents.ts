import { type Agent, isActive, isReconciler, isStraggler } from '../../../common/agents/agent.ts'
import type { AgentChange } from '../../../common/agents/events.ts'
import type { MessagePart } from '../../../common/chats/messages.ts'
import { changeAgent, latestAgent, openAgentId, putAgent } from '../agents.ts'
import { announceEnd, announceText } from '../announcer.ts'
import { continued, patchPart } from '../lists.ts'
import { notify } from '../notices.ts'
import { type AppState, type GetState, onEvents } from '../state.ts'

/** Milliseconds in which the finishing workers of a swarm are counted as one piece of news. */
const COUNT_AFTER = 1000

onEvents({
  'agent.created'(agent, set, get) {
    putAgent(set, get, agent.id, agent)
    rereadIfOpen(get, agent.id)
  },

  'agent.part': ({ agentId, index, part }, set, get) =>
    changeAgent(set, get, agentId, (agent) =>
      patchPart(agent, index, (known) => (isSamePart(known, part) ? known : part)),
    ),

  'agent.delta': ({ agentId, index, text, at }, set, get) =>
    changeAgent(set, get, agentId, (agent) =>
      patchPart(agent, index, (part) => continued(part, text, at, () => rereadIfOpen(get, agentId))),
    ),

  'agent.update': ({ agentId, index, patch }, set, get) =>
    changeAgent(set, get, agentId, (agent) =>
      patchPart(agent, index, (part) => ({ ...part, ...patch }) as MessagePart),
    ),

  'agent.activity'({ agentId, ...activity }, set, get) {
    // The open agent sends these only when another window has taken the core's one watch.
    if (agentId === openAgentId(get())) return rereadIfOpen(get, agentId)
    changeAgent(set, get, agentId, (agent) => ({ ...withoutLastText(agent), activity }))
  },

  'agent.status'({ agentId, ...change }, set, get) {
    const before = latestAgent(get, agentId)
    changeAgent(set, get, agentId, (agent) => withChange(agent, change))
    if (!before || before.status === change.status || isActive(change)) return
    const agent = withChange(before, change)
    notifyOfEnd(get(), agent)
    announceAgent(get, agent)
    // No event tells of the steps that an end closes, or of the sources.
    rereadIfOpen(get, agentId)
  },

  'agent.removed'({ agentId }, set, get) {
    changeAgent(set, get, agentId, () => undefined)
    if (get().ui.agentId === agentId) get().setUi({ agentId: null })
  },

  'agent.checkpoint': ({ agentId, checkpoint }, set, get) =>
    changeAgent(set, get, agentId, (agent) => {
      const others = agent.checkpoints?.filter(({ id }) => id !== checkpoint.id) ?? []
      return { ...agent, checkpoints: [...others, checkpoint] }
    }),

  'swarm.steered': (last, set) =>
    set(({ swarmSteered }) => ({
      swarmSteered: { ...swarmSteered, [last.swarmId]: { last, at: Date.now() } },
    })),
})

function rereadIfOpen(get: GetState, agentId: string): void {
  if (agentId === openAgentId(get())) void get().watchAgent()
}

const startOf = (part: MessagePart) => 'startedAt' in part && part.startedAt

/** The record that was read whole may be ahead of the events. */
const isSamePart = (known: MessagePart, part: MessagePart) =>
  known.type === part.type && !!startOf(known) && startOf(known) === startOf(part)

/** What was streamed while it was open has gone stale, and would hide the tail. */
const withoutLastText = (agent: Agent) =>
  patchPart(agent, agent.parts.length - 1, (part) =>
    (part.type === 'text' || part.type === 'reasoning') && part.text ? { ...part, text: '' } : part,
  )

const withChange = (agent: Agent, { recovery = agent.recovery, ...change }: AgentChange): Agent => ({
  ...agent,
  // Whatever else is told of an agent, it waits for its model no longer.
  retry: undefined,
  ...change,
  recovery: recovery ?? undefined,
})

function notifyOfEnd(state: AppState, agent: Agent): void {
  if (agent.swarmId && !isReconciler(agent)) return
  const { id: agentId, name, status, result, error, endedAt } = agent
  const news = { tag: `${agentId} ${endedAt}`, target: { agentId } }
  if (status === 'done')
    notify(state, { ...news, kind: 'finished', title: `Agent finished: ${name}`, body: result ?? '' })
  if (status === 'error')
    notify(state, { ...news, kind: 'error', title: `Agent failed: ${name}`, body: error ?? '' })
}

const toCount = new Set<string>()

function announceAgent(get: GetState, { name, swarmId, status }: Agent): void {
  if (!swarmId) return void announceEnd('Agent', status, `: ${name}`)
  if (toCount.has(swarmId)) return
  toCount.add(swarmId)
  setTimeout(() => {
    toCount.delete(swarmId)
    const members = [...get().agents.values()].filter((agent) => agent.swarmId === swarmId)
    const latest = members.map((member) => latestAgent(get, member.id) ?? member)
    const done = latest.filter(({ status }) => status === 'done').length
    const others = latest.filter(isStraggler).length
    const rest = others ? `, ${others} did not` : ''
    if (members.length) announceText(`${done} of ${members.length} agents finished${rest}`, swarmId)
  }, COUNT_AFTER)
}
