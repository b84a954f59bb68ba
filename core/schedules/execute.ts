/** What a run does. */
import { type Agent, isWorking } from '../../common/agents/agent.ts'
import type { App } from '../../common/app.ts'
import type { Chat } from '../../common/chats/chats.ts'
import type { ScheduleKind, ScheduleRecord } from '../../common/schedules/schedule.ts'
import { truncate } from '../../common/text.ts'
import { DAY } from '../../common/time.ts'
import type { ScheduleManager } from './schedule-manager.ts'

const source = 'schedule'
const REPORT_WAIT = DAY
const REPORT_LENGTH = 40_000

/** Gives the id of the chat that it went to. */
type Step = (manager: ScheduleManager, record: ScheduleRecord) => Promise<string | null>

/** A run is over once its work is handed on: the note posted, the message accepted, the agent started. */
const STEPS: Record<ScheduleKind, Step> = {
  async event({ app }, record) {
    const { chatId } = record
    const note = await app.chats
      .postNote(chatId, `Calendar event: ${runText(record)}`, { source })
      .catch(() => null)
    return note && chatId
  },

  async reminder({ app }, record) {
    const { chatId } = record
    const note = await app.chats.postNote(chatId, `Reminder: ${runText(record)}`, { source })
    if (chatId && !note) throw new Error('Chat not found.')
    return chatId
  },

  async chat({ app }, record) {
    const chat = ownChat(app, record) ?? newChat(app, record)
    app.chats.send(chat.id, { text: record.prompt, toolsOn: record.toolsOn, source })
    return chat.id
  },

  async agent(manager, record) {
    const { app } = manager
    const { title, prompt, model, tools, allow, owner } = record
    const chat = ownChat(app, record) ?? named(app, newChat(app, record), title)
    const agent = app.agents.spawn({
      name: title,
      task: `[Scheduled task: ${title}]\n${prompt}`,
      model,
      tools: tools ?? undefined,
      allow,
      parentChatId: chat.id,
      createdBy: 'schedule',
      owner,
    })
    awaitReport(manager, agent)
    return chat.id
  },
}

export const execute: Step = async (manager, record) => STEPS[record.kind](manager, record)

const runText = ({ title, prompt }: ScheduleRecord) =>
  prompt && prompt !== title ? `${title}\n\n${prompt}` : title

const ownChat = ({ store }: App, { chatId }: ScheduleRecord) => (chatId ? store.getChat(chatId) : undefined)
const newChat = ({ store }: App, { owner }: ScheduleRecord) =>
  store.createChat(store.settings.chatModel, owner)

/** No message will come that could give this chat a title. */
function named({ store, events }: App, chat: Chat, title: string): Chat {
  chat.title = title
  events.emit('chat.meta', store.saveChat(chat, true))
  return chat
}

/** Scheduled agents go on after a restart, and their chats still get the reports. */
export function awaitReports(manager: ScheduleManager): void {
  for (const agent of manager.app.agents.agents.values()) {
    if (agent.createdBy === 'schedule' && isWorking(agent)) awaitReport(manager, agent)
  }
}

function awaitReport({ app, awaited }: ScheduleManager, agent: Agent): void {
  if (awaited.has(agent.id)) return
  awaited.add(agent.id)
  postReport(app, agent)
    .catch((error) => console.error('The report of a scheduled agent could not be posted:', error))
    .finally(() => awaited.delete(agent.id))
}

async function postReport({ agents, chats }: App, { id, name, task, parentChatId }: Agent): Promise<void> {
  // Its name is cut shorter than a title.
  const title = /^\[Scheduled task: (.*)\]\n/.exec(task)?.[1] ?? name
  await agents.wait([id], REPORT_WAIT)
  const agent = agents.get(id)
  const report = truncate(agent?.result || agent?.error || '(no report)', REPORT_LENGTH)
  const text = `Scheduled agent "${title}" (${agent?.status ?? 'finished'}):\n\n${report}`
  await chats.postNote(parentChatId, text, { source, meta: { agentId: id } })
}
