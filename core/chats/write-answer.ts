import type { App } from '../../common/app.ts'
import type { Chat } from '../../common/chats/chats.ts'
import { validateMarkers } from '../../common/chats/citations.ts'
import { messageText } from '../../common/chats/message-text.ts'
import {
  type AssistantMessage,
  type ChatMessage,
  modelOf,
  type ToolPart,
  type TurnOptions,
} from '../../common/chats/messages.ts'
import { citedPassages } from '../../common/knowledge.ts'
import { isDirectMedia } from '../../common/media/messages.ts'
import { textOf } from '../../common/text.ts'
import { unlessStopped } from '../../common/time.ts'
import type { ToolDefinition } from '../../common/tools.ts'
import { withContext } from '../context/question.ts'
import { runLoop } from '../loop/loop.ts'
import { registerSources } from '../loop/sources.ts'
import { startedIn } from '../loop/started-work.ts'
import { beginsTurn, ownNote } from '../models/origins.ts'
import { countMemoryUse } from '../prompts/memories.ts'
import { questionContext } from '../prompts/prompts.ts'
import { AUTOMATIC } from '../store/replaced.ts'
import { chatSink } from './sink.ts'
import { type ChatTalk, keepAnswer, sayAs, talkOf } from './talk.ts'
import { tellingUnseen } from './unseen.ts'

/** Puts the conversation before the model and lets it work until the answer stands. */
export async function writeAnswer(
  app: App,
  chat: Chat,
  answer: AssistantMessage,
  signal: AbortSignal,
  options: TurnOptions,
): Promise<void> {
  const { settings } = app.store
  const ref = await chooseModel(app, chat, answer, signal)
  const info = await unlessStopped(app.models.info(ref), signal)
  const earlier = chat.messages.slice(0, chat.messages.indexOf(answer))
  const question = earlier.findLast((message) => message.role === 'user' && !isDirectMedia(message))
  const toolsOn = options.toolsOn ?? settings.toolsEnabled
  if (toolsOn) await unlessStopped(app.mcp.toolsFor(messageText(question)), signal)

  const library = await unlessStopped(app.knowledge.retrieveForChat(chat, messageText(question)), signal)
  if (library.sources.length) answer.sources = library.sources
  countMemoryUse(app, { chatId: chat.id, projectId: chat.projectId, owner: chat.owner })
  const about = { ref, info, messages: earlier, now: answer.createdAt, toolsOn, signal }
  const talk = await talkOf(app, chat, about)
  talk.memory.talk = talk
  // The next new chat begins with tools of its own.
  delete app.chats.sentAhead?.chosen
  addLookedUp(talk, chat, messageText(question), library.block)
  addFeedback(talk, chat)
  const asked = talk.messages.at(-1)

  const { memory, messages } = talk
  const known = memory.sources.length
  const { text, sources, shortfall } = await runLoop({
    ...talk,
    signal,
    sink: tellingUnseen(chatSink(app, chat, answer), talk),
    sources: memory.sources,
    started: startedSoFar(app, chat, earlier, talk.tools),
    maxSteps: settings.maxSteps,
    reasoningEffort:
      options.reasoningEffort ?? (ref.provider === 'local' ? undefined : settings.reasoningEffort),
    isEffortChosen: !!options.reasoningEffort,
  })
  messages.push({ role: 'assistant', content: text })
  if (shortfall) answer.shortfall = shortfall
  // Numbers given in earlier answers still hold, so this one may cite them.
  const { valid } = validateMarkers(messageText(answer), sources)
  const ownSources = sources.filter(({ n }) => n > known || valid.has(n))
  const registered = registerSources(ownSources, attachmentSources(question))
  const passages = citedPassages(messageText(answer), library.sources)
  if (registered.length || library.sources.length) answer.sources = [...registered, ...passages]
  keepAnswer(talk, answer, messages.slice(messages.indexOf(asked!) + 1))
}

/** What was started since the person's last words, by an answer that a restart cut off. */
function startedSoFar({ agents }: App, chat: Chat, earlier: ChatMessage[], tools: ToolDefinition[]) {
  const asked = earlier.findLastIndex(
    ({ role, text }) => role === 'user' && !textOf(text).startsWith(AUTOMATIC),
  )
  const steps = earlier
    .slice(asked + 1)
    .flatMap((message) => (message.role === 'assistant' ? message.parts : []))
    .filter((part) => part.type === 'tool')
  const isAtWork = ({ startedAt }: ToolPart) =>
    agents.agents.values().some((agent) => agent.parentChatId === chat.id && agent.createdAt >= startedAt)
  return startedIn(steps, tools, isAtWork)
}

/** Puts what was looked up for the question into its message. */
function addLookedUp(talk: ChatTalk, chat: Chat, userText: string, library: string): void {
  const { app, info, messages } = talk
  const question = messages.findLast(beginsTurn)
  // Tools that are left out of the request are in reach too.
  const tools = info.tools === false ? [] : talk.tools
  const about = {
    chatId: chat.id,
    owner: chat.owner,
    talkBegan: info.provider === 'local' ? talk.memory.began : undefined,
  }
  const context = questionContext(app, { ...about, tools, userText, library })
  if (question && context) sayAs(talk, question, withContext(question.content, context))
}

function addFeedback({ messages }: ChatTalk, chat: Chat): void {
  const note = chat.pendingFeedbackNote
  if (!note) return
  delete chat.pendingFeedbackNote
  messages.push(
    ownNote(`[Feedback on the previous answer] ${note}. Regenerate the answer incorporating this feedback.`),
  )
}

/** The answer names the model that writes it, also when that only stands in for the chat's own. */
async function chooseModel(app: App, chat: Chat, answer: AssistantMessage, signal: AbortSignal) {
  const ref = await app.models.resolve(modelOf(answer)!, signal)
  if (ref === answer.model) return ref
  answer.model = ref
  app.events.emit('chat.message', { chatId: chat.id, message: answer })
  return ref
}

/** The files of the message that is answered may be cited like any other source. */
function attachmentSources(question: ChatMessage | undefined) {
  const attachments = question?.role === 'user' ? question.attachments : []
  return attachments.map(({ id, name, kind }) => ({
    kind: kind === 'text' ? 'file' : 'attachment',
    title: name || 'Attachment',
    fileName: name || null,
    fileId: id || null,
    snippet: '',
  }))
}
