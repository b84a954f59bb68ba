import type { Agent } from '../../common/agents/agent.ts'
import type { App } from '../../common/app.ts'
import type { AssistantMessage, ChatMessage } from '../../common/chats/messages.ts'
import { DAY } from '../../common/time.ts'
import { closeInterrupted, markClosed, wasClosed } from '../store/interrupted.ts'
import { AUTOMATIC } from '../store/replaced.ts'
import type { ChatManager } from './chat-manager.ts'
import { noteForResume } from './resume-file.ts'

const ALL_REPORTS = 300_000
const SHORTEST_REPORT = 3000

/** For a quit: the running answers are closed and go on after the next start. */
export function markChatsForResume(app: App): void {
  noteForResume(app, lastingChats(app.chats))
  app.chats.markInterrupted()
}

/** Stops the answers for an update; they end as interrupted. Private chats go on answering. */
export function pauseForRestart(manager: ChatManager): string[] {
  const ids = lastingChats(manager)
  manager.pausing = new Set(ids)
  for (const id of ids) manager.active.get(id)?.stop.abort()
  return ids
}

export function markInterrupted(manager: ChatManager): void {
  const { store } = manager.app
  for (const id of lastingChats(manager)) {
    const chat = store.getChat(id)
    const answer = chat?.messages.find((message) => message.id === manager.active.get(id)?.msgId)
    if (!chat || answer?.role !== 'assistant') continue
    if (manager.pausing.has(id)) answer.status = 'interrupted'
    else markClosed(answer)
    store.saveChat(chat)
  }
}

/** Private chats do not outlive the process, and nothing of them is written. */
const lastingChats = (manager: ChatManager) =>
  manager.activeIds().filter((id) => !manager.app.store.getChat(id)?.private)

/** Notes of background work stand among the answers. */
const isAnswer = (message: ChatMessage): message is AssistantMessage =>
  message.role === 'assistant' && !message.source

/** Has a chat carry on with what a restart cut off, after the agents that it was waiting for. */
export function continueAfterRestart(manager: ChatManager, chatId: string, waitFor: Agent[] = []): void {
  const { store } = manager.app
  const chat = store.getChat(chatId)
  if (!chat || chat.private) return
  if (!manager.isBusy(chatId)) {
    closeInterrupted(chat)
    store.saveChat(chat, true)
  }
  // Whoever has written since the start has gone on already.
  const answer = chat.messages.findLast(isAnswer)
  if (answer?.status !== 'interrupted' && !waitFor.length) return
  const cause = wasClosed(answer) ? 'The app was closed' : 'The app restarted for an update'
  const isReplaced = () => !!answer && !chat.messages.includes(answer)
  carryOn(manager, chatId, waitFor, cause, isReplaced).catch((error) =>
    console.error(`Chat ${chatId} could not go on after the restart:`, error),
  )
}

async function carryOn(
  manager: ChatManager,
  chatId: string,
  waitFor: Agent[],
  cause: string,
  isReplaced: () => boolean,
): Promise<void> {
  const { agents } = manager.app
  const reports: string[] = []
  if (waitFor.length) {
    const ids = waitFor.map((agent) => agent.id)
    using _ = manager.awaitsAgents(chatId, ids)
    await agents.wait(ids, DAY)
    // An answer that was written anew meanwhile has sent out other agents.
    if (isReplaced()) return
    const length = Math.max(SHORTEST_REPORT, Math.floor(ALL_REPORTS / ids.length))
    agents.markTold(waitFor)
    for (const agent of waitFor) reports.push(agents.report(agents.get(agent.id) ?? agent).slice(0, length))
  }
  manager.send(chatId, { text: automaticMessage(cause, reports) })
}

function automaticMessage(cause: string, reports: string[]): string {
  const agents = `agent${reports.length === 1 ? '' : 's'}`
  const finished = reports.length
    ? `. The ${reports.length} ${agents} you were waiting on picked up again and finished; their reports are below`
    : ''
  const task = `${AUTOMATIC} ${cause} while you were working on this${finished}. Continue the task from where you left off, and check what already happened before repeating any action.`
  return [task, ...reports].join('\n\n')
}
