import type { App } from '../../common/app.ts'
import type { Chat } from '../../common/chats/chats.ts'
import { messageText } from '../../common/chats/message-text.ts'
import type { AssistantMessage, ChatMessage, TurnOptions } from '../../common/chats/messages.ts'
import { chatModes } from '../../common/chats/modes.ts'
import { modelOf } from '../../common/documents.ts'
import { isDirectMedia } from '../../common/media/messages.ts'
import type { ModelMessage } from '../../common/models/models.ts'
import { unlessStopped } from '../../common/time.ts'
import type { ToolDefinition } from '../../common/tools.ts'
import { maybeCompactChat } from '../context/compaction.ts'
import { historyToMessages } from '../context/history.ts'
import { beginsTurn, ownNote } from '../context/origins.ts'
import { addContext, withTimes } from '../context/question.ts'
import { runLoop } from '../loop/loop.ts'
import { registerSources } from '../loop/sources.ts'
import { chatSystemPrompt, questionContext } from '../prompts/prompts.ts'
import { chatSink } from './sink.ts'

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
  const userText = messageText(question)

  const library = await unlessStopped(app.knowledge.retrieveForChat(chat, userText), signal)
  if (library.sources.length) answer.sources = library.sources
  await maybeCompactChat(app, chat, info, 0, { signal }).catch(() => {})

  const history = await historyToMessages(app, withTimes([...earlier, answer]), info, chat)
  const toolsOn = ref.provider !== 'hermes' && (options.toolsOn ?? settings.toolsEnabled)
  const wanted = wantedTools(chat, earlier)
  const tools = toolsOn ? app.tools.forWindow(info, history, { wanted }) : []
  const context = questionContext(app, {
    chatId: chat.id,
    tools,
    userText,
    owner: chat.owner,
    library: library.block,
  })
  const newest = history.findLast(beginsTurn)
  if (newest && context) addContext(newest, context)
  const systemPrompt = (tools: ToolDefinition[]) => chatSystemPrompt(app, chat, { ref, tools })
  const messages: ModelMessage[] = [{ role: 'system', content: systemPrompt(tools) }, ...history]
  if (chat.pendingFeedbackNote) {
    const note = chat.pendingFeedbackNote
    delete chat.pendingFeedbackNote
    messages.push(
      ownNote(
        `[Feedback on the previous answer] ${note}. Regenerate the answer incorporating this feedback.`,
      ),
    )
  }

  const result = await runLoop({
    app,
    ref,
    info,
    messages,
    tools,
    wanted,
    systemPrompt,
    ctx: { chatId: chat.id, ...(chat.owner && { owner: chat.owner }) },
    sink: chatSink(app, chat, answer),
    signal,
    maxSteps: settings.maxSteps,
    reasoningEffort:
      options.reasoningEffort ?? (ref.provider === 'local' ? undefined : settings.reasoningEffort),
  })
  const sources = registerSources(result.sources, attachmentSources(question))
  if (sources.length) answer.sources = [...sources, ...library.sources]
}

/** The answer names the model that writes it, also when that only stands in for the chat's own. */
async function chooseModel(app: App, chat: Chat, answer: AssistantMessage, signal: AbortSignal) {
  const ref = await app.models.resolve(modelOf(answer)!, signal)
  if (ref === answer.model) return ref
  answer.model = ref
  app.events.emit('chat.message', { chatId: chat.id, message: answer })
  return ref
}

/** Also without its colon: "Start a swarm of 10 agents to …". But "Tutorial" is no "Tutor". */
const phraseOf = (starter: string) => new RegExp(`^${starter.replace(': ', '\\b')}`, 'i')

/** A small window has no room for every tool, but has it for the tutor's and for those of the chat's last mode. */
function wantedTools(chat: Chat, earlier: ChatMessage[]): string[] {
  const modeOf = (message: ChatMessage) =>
    message.role === 'user'
      ? chatModes.find(({ starter, tool }) => tool && phraseOf(starter).test(message.text))
      : undefined
  const mode = earlier.map(modeOf).findLast(Boolean)
  return [mode?.tool, chat.tutorId && 'tutor_grade'].flatMap((name) => name || [])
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
