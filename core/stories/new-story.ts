import type { App } from '../../common/app.ts'
import type { Chat } from '../../common/chats/chats.ts'
import { messageText } from '../../common/chats/message-text.ts'
import type { ChatMessage } from '../../common/chats/messages.ts'
import { uid } from '../../common/ids.ts'
import { isDirectMedia } from '../../common/media/messages.ts'
import { TARGETS, USUAL_TARGET } from '../../common/stories/story.ts'
import { cutLine } from '../../common/text.ts'
import { checkMediaPrompt } from '../media/content-check.ts'
import { STAGES, type StoryRecord } from './record.ts'
import { allowedSource, TOPIC } from './source.ts'

/** Characters. */
const TITLE = 60
const SOURCE = 8000

export interface StoryWish {
  topic?: string | null
  /** A whole text to narrate. */
  sourceText?: string | null
  /** Without the two above, the chat's last answer is narrated. */
  fromChat?: unknown
  targetSeconds?: unknown
  voice?: unknown
  captions?: unknown
  chatId?: string | null
  owner?: string | null
}

/** Fails with a sentence for the person. */
export function newStory({ store }: App, wish: StoryWish): StoryRecord {
  const chat = wish.chatId ? store.getChat(wish.chatId) : undefined
  const topic = wish.topic?.trim() ?? ''
  const source = wish.sourceText?.trim() || topic || (wish.fromChat === true && lastWords(chat))
  if (!source) throw new Error('Give a topic or use From this chat.')
  const verdict = checkMediaPrompt(topic.slice(0, SOURCE))
  if (!verdict.ok) throw new Error(verdict.reply)
  const sourceText = source.slice(0, SOURCE)
  const allowed = allowedSource(sourceText)
  return {
    id: uid('st_'),
    title: cutLine(topic || allowed, TITLE),
    topic: topic.slice(0, TOPIC),
    sourceText: allowed,
    ...(allowed !== sourceText && { isAbridged: true }),
    chatId: wish.chatId || null,
    targetSeconds: TARGETS.find((target) => target === Number(wish.targetSeconds)) ?? USUAL_TARGET,
    voice: wish.voice === 'silent' ? 'silent' : 'myvoice',
    captions: wish.captions !== false,
    explicit: false,
    status: 'running',
    stage: STAGES.planning,
    scenes: [],
    owner: wish.owner || chat?.owner || null,
    createdBy: 'assistant',
    startedAt: Date.now(),
    endedAt: null,
    error: null,
    note: '',
    videoFileId: null,
    cp: { today: new Date().toISOString().split('T')[0] },
  }
}

/** The answer that is being written is the one that asks for the story. */
const isSource = (message: ChatMessage) =>
  !isDirectMedia(message) && !(message.role === 'assistant' && message.status === 'streaming')

/** Of the newest answer; without one, of the newest question. */
function lastWords(chat: Chat | undefined): string {
  const said = (chat?.messages ?? []).filter((message) => isSource(message) && messageText(message).trim())
  return messageText(said.findLast(({ role }) => role === 'assistant') ?? said.at(-1)).trim()
}
