import { cutTexts, type ModelPart, withoutSources } from '../../common/agents/agent.ts'
import type { MessagePart, ReasoningPart, TextPart, ToolPart } from '../../common/chats/messages.ts'
import { uid } from '../../common/ids.ts'
import { nameOfLocal } from '../../common/models/local-models.ts'
import type { Sink } from '../../common/tools.ts'
import { addUsage } from '../loop/loop.ts'
import { noUsage } from '../models/usage.ts'
import type { AgentManager } from './agent-manager.ts'
import { RESTART_TOOL } from './conversation.ts'
import { isRemoved, type LiveAgent, setStatus } from './record.ts'

const DELTA_DELAY = 150
const ACTIVITY_EVERY = 3000
const ACTIVITY_TAIL = 200
const STEP_ENDS: unknown[] = ['done', 'error', 'denied']

export function addPart(manager: AgentManager, agent: LiveAgent, part: MessagePart): number {
  const timed = part as MessagePart & { startedAt?: number; endedAt?: number }
  timed.startedAt ??= Date.now()
  timed.endedAt ??= timed.startedAt
  const index = agent.parts.push(part) - 1
  const isLight = part.type === 'tool' && !manager.isWatched(agent.id)
  const shown = isLight ? { ...part, args: cutTexts(part.args) } : part
  if (!isRemoved(manager, agent))
    manager.app.events.emit('agent.part', { agentId: agent.id, index, part: shown })
  return index
}

/** Writes a run into its agent. Only an agent that somebody watches streams its text and its results. */
export function agentSink(manager: AgentManager, agent: LiveAgent): Sink {
  const { events } = manager.app
  const { id: agentId, usage: base, _ctrl: ctrl } = agent
  const isGivenUp = () => agent._ctrl !== ctrl
  let activityAt = 0

  return {
    addPart: (part) => (isGivenUp() ? -1 : addPart(manager, agent, part)),

    appendText(index, text) {
      if (isGivenUp()) return
      const part = agent.parts[index] as TextPart | ReasoningPart
      const at = part.text.length
      part.text += text
      part.endedAt = Date.now()
      if (manager.isWatched(agentId)) {
        events.delta('agent.delta', `a:${agentId}:${index}`, { agentId, index, at }, text, DELTA_DELAY)
      } else if (part.endedAt - activityAt >= ACTIVITY_EVERY) {
        activityAt = part.endedAt
        events.emit('agent.activity', { agentId, kind: part.type, tail: part.text.slice(-ACTIVITY_TAIL) })
      }
    },

    updatePart(index, given) {
      if (isGivenUp()) return
      const patch = agent._pausing ? cutOff(given) : given
      Object.assign(agent.parts[index], patch)
      if (isRemoved(manager, agent)) return
      if (STEP_ENDS.includes(patch.status)) manager.saver.soon(agent)
      const shown = manager.isWatched(agentId) ? patch : lightPatch(patch)
      events.emit('agent.update', { agentId, index, patch: shown })
      if (patch.status) followApprovals(manager, agent, patch.status)
    },

    announceRetry(retry) {
      if (isGivenUp()) return
      agent.retry = retry
      events.emit('agent.status', { agentId, status: agent.status, usage: agent.usage, retry })
    },

    setUsage(usage) {
      if (isGivenUp()) return
      agent.usage = { ...noUsage(), ...base }
      addUsage(agent.usage, usage)
      events.emit('agent.status', { agentId, status: agent.status, usage: agent.usage })
    },

    recordModelCall(call) {
      if (!isGivenUp()) addPart(manager, agent, modelPart(call))
    },
  }
}

/** A step that a pause ends has not failed, and the person has not denied it. */
function cutOff(patch: Record<string, unknown>): Record<string, unknown> {
  if (patch.status !== 'error' && patch.status !== 'denied') return patch
  return { status: 'error', result: RESTART_TOOL, endedAt: Date.now() }
}

const lightPatch = ({ result, resultPreview, sources, meta, ...patch }: Partial<ToolPart>) => ({
  ...patch,
  ...(meta && { meta: withoutSources(meta) }),
})

/** The steps of one answer run side by side: it waits as long as any of them asks. */
function followApprovals(manager: AgentManager, agent: LiveAgent, stepStatus: unknown): void {
  if (stepStatus !== 'awaiting_approval' && agent.status !== 'waiting') return
  const asks = agent.parts.some((part) => part.type === 'tool' && part.status === 'awaiting_approval')
  const status = asks ? 'waiting' : 'running'
  if (status !== agent.status) setStatus(manager, agent, { status })
}

function modelPart(call: Parameters<NonNullable<Sink['recordModelCall']>>[0]): ModelPart {
  const { ref, startedAt, endedAt, step } = call
  const { prompt, completion, reasoning, cost } = call.usage
  const name = ref.id || 'model'
  return {
    type: 'model',
    id: uid('md_'),
    name,
    label: `Model: ${nameOfLocal(name)}`,
    status: 'done',
    startedAt,
    endedAt,
    step,
    usage: { prompt, completion, reasoning, cost },
  }
}
