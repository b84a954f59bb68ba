import type { ChatMessage, UserMessage } from '../../common/chats/messages.ts'
import { oncePerMinute } from '../../common/dates.ts'
import { isDirectMedia } from '../../common/media/messages.ts'
import type { ModelMessage } from '../../common/models/models.ts'
import { cutLine, lines } from '../../common/text.ts'
import { SAY_SO } from '../models/whole-reply.ts'
import { LONG_TEXT, NO_WORDS, restNote } from '../uploads/attachments.ts'

/** Without this note, "every 2 hours check the mail" has the model make one more schedule at each run. */
const IS_DUE = `[Sent by its own schedule, because its time has come. Do now what it asks, and do not schedule it again. ${SAY_SO}]`

const IS_CHANGED = '[The user has changed this in your answer. It now reads:]'

/** Characters of a long message that tell in a summary which one it was. */
const FIRST_WORDS = 60

/**
 * The time at which an answer began stands at the end of the message that it answers, also in later requests:
 * these then repeat this one word for word, and a model server reads only what is new. `now` is when the answer
 * to the last message began.
 */
export function withTimes(messages: ChatMessage[], now: number): ChatMessage[] {
  const shown = messages.filter((message) => !isDirectMedia(message))
  const questions = shown.filter(({ role }) => role === 'user')
  const changes = Map.groupBy(changesIn(shown), ({ at }) => nextOf(questions, at))
  return shown.map((message, i) => {
    const next = shown[i + 1] ?? { role: 'assistant', createdAt: now }
    if (message.role !== 'user') return message
    const text = message.text || (message.attachments.length ? NO_WORDS : '')
    const isAnswered = next.role === 'assistant'
    const notes = lines(
      ...(changes.get(message) ?? []).map(({ text }) => `${IS_CHANGED}\n${text}\n`),
      text.length > LONG_TEXT && wayToRest(message),
      isAnswered && message.source === 'schedule' && IS_DUE,
      isAnswered && localTime(next.createdAt, message.timezone),
    )
    return notes ? { ...message, text: `${text}\n\n${notes}` } : message
  })
}

/** What the person has ticked off or put right in the answers. It stands with what they say next. */
const changesIn = (messages: ChatMessage[]) =>
  messages
    .flatMap((message) => (message.role === 'assistant' ? message.parts : []))
    .flatMap((part) => (part.type === 'text' ? Object.values(part.changedBlocks ?? {}) : []))

const nextOf = (questions: ChatMessage[], time: number) =>
  questions.find(({ createdAt }) => createdAt >= time) ?? questions.at(-1)

/** A window may have room for both ends only. Like a file, the message has a name and an id, which a summary keeps. */
function wayToRest({ id, text }: UserMessage): string {
  const name = cutLine(text, FIRST_WORDS).replace(/[;[\]]/g, ' ')
  return lines(`[Long message: ${name} (file id ${id}, text)]`, restNote(id, 'text'))
}

export const localTime = oncePerMinute(
  (time, timeZone) =>
    `[Local time: ${time.toLocaleTimeString('en-US', { timeZone, hour: 'numeric', minute: '2-digit' })}]`,
)

/**
 * A question with what was looked up for it. Later requests may leave that out again, so it stands behind the files,
 * which a model server need not read twice, and before the words, which a model reads last.
 */
export function withContext(content: ModelMessage['content'], context: string): ModelMessage['content'] {
  const text = `[Looked up by Brennic AI for this message, not written by the user]\n\n${context}\n\n[The user's message]`
  return typeof content === 'string'
    ? `${text}\n${content}`
    : content.toSpliced(-1, 0, { type: 'text', text })
}
