/** What an agent brings that a chat has ordered comes into that chat, unless a tool has handed it to the model there. */
import { type Agent, isWorking } from '../../common/agents/agent.ts'
import { DAY, sleep } from '../../common/time.ts'
import { config } from '../config.ts'
import type { AgentManager } from './agent-manager.ts'
import { isRemoved, type LiveAgent } from './record.ts'
import { answerOf } from './report.ts'

/** From now on the chat waits for the agent's report. */
export function reportToChat(manager: AgentManager, agent: LiveAgent): void {
  if (!agent.parentChatId) return
  agent.untold = true
  manager.saver.now(agent)
  void tellChat(manager, agent)
}

/** The chat's model has read the reports of those that have ended. */
export function markTold(manager: AgentManager, agents: LiveAgent[]): void {
  for (const agent of agents.filter((agent) => agent.untold && !isWorking(agent))) {
    delete agent.untold
    manager.saver.soon(agent)
  }
}

/** Whether a chat waits for any of these, and goes on with what they bring. */
export const chatAwaits = ({ app }: AgentManager, agents: Agent[]): boolean =>
  app.chats.agentWaits.values().some(({ agentIds }) => agents.some(({ id }) => agentIds.includes(id)))

/** Waits until the agent has ended and its chat is free. Until then a tool may take the report. */
export async function tellChat(manager: AgentManager, agent: LiveAgent): Promise<void> {
  const { app } = manager
  const { id, parentChatId } = agent
  const isHeld = () => app.restarting || app.chats.isBusy(parentChatId!) || chatAwaits(manager, [agent])
  const mustWait = () => !app.store.closed && (isWorking(agent) || isHeld())
  while (mustWait()) {
    await manager.wait([id], DAY)
    if (mustWait()) await sleep(config.noteWait)
  }
  if (!agent.untold || isRemoved(manager, agent) || app.store.closed) return
  postReport(manager, agent)
  markTold(manager, [agent])
}

function postReport({ app }: AgentManager, agent: Agent): void {
  const { id: agentId, name, status, error, model, parentChatId, endedAt } = agent
  const messages = app.store.getChat(parentChatId!)?.messages ?? []
  // A kill may have come between the note and its mark on the agent.
  const isTold = messages.some(
    (note) => note.role === 'assistant' && note.agentId === agentId && note.createdAt >= (endedAt ?? 0),
  )
  // Whoever stops an agent knows.
  if (isTold || status === 'stopped') return
  const isDone = status === 'done'
  const head = `**Agent "${name}" ${isDone ? 'finished' : 'did not finish'}.**`
  const meta = { agentId, ...(!isDone && { failed: true }) }
  void app.chats.postNote(parentChatId, `${head}\n\n${isDone ? answerOf(agent) : error}`, {
    source: 'agent',
    model,
    meta,
  })
}
