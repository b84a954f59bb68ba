import type { App } from '../../common/app.ts'
import type { Chat } from '../../common/chats/chats.ts'
import { messageText } from '../../common/chats/message-text.ts'
import { errorText } from '../../common/errors.ts'
import { cutEnd, cutLine } from '../../common/text.ts'
import { GivenUp } from '../models/local-line.ts'
import { NEW_CHAT } from './queue.ts'
import { saveListed, saveNews } from './saving.ts'

const PROMPT =
  'Write a 3-6 word title for this chat. Reply with the title only, no quotes or punctuation at the end.'
const MAX_TOKENS = 400
const PATIENCE_MS = 45_000
const MAX_LENGTH = 80
const FIRST_TITLE = 60

/** Names a chat in which something begins without a message, so that it is found again. */
export function nameNewChat(app: App, chatId: string | null | undefined, title: string): void {
  const chat = chatId ? app.store.getChat(chatId) : undefined
  if (chat?.title !== NEW_CHAT || !title) return
  chat.title = cutLine(title, FIRST_TITLE)
  app.events.emit('chat.meta', saveNews(app, chat))
}

/** Has a model name the chat after its first exchange. It keeps its title when that finds none. */
export async function writeTitle(app: App, chat: Chat): Promise<void> {
  const tell = (reason: string) =>
    app.restarting || console.error(`No model has named the chat ${chat.id}: ${reason}`)
  const reply = await askForTitle(app, chat).catch((error) => {
    // After one that was given up for others, the next answer brings the title.
    if (!(error instanceof GivenUp)) tell(errorText(error))
  })
  // The person may have named it meanwhile.
  if (reply === undefined || chat.titled) return
  const title = cleanTitle(reply)
  if (!isTitle(title)) return void tell(title ? `"${cutEnd(title, MAX_LENGTH)}" is none` : 'no text came')
  chat.title = title
  chat.titled = true
  app.events.emit('chat.meta', saveListed(app, chat))
}

/** Tiny models repeat what they are asked. */
const isTitle = (title: string) => !!title && title.length <= MAX_LENGTH && !title.includes('word title')

/** A local model that has just answered has read the chat already, and is asked at its end. No other hears of it. */
async function askForTitle(app: App, chat: Chat): Promise<string | undefined> {
  const own = await app.models.resolve(chat.model)
  const prompt = `${PROMPT}\n\n${firstExchange(chat)}`
  const about = { maxTokens: MAX_TOKENS, meta: { chatId: chat.id, kind: 'title' } }
  if (own.provider === 'local') {
    // A title may wait until agents leave room for it.
    const aside = { ...about, once: true, isAside: true }
    return (await app.chats.askInTalk(chat.id, PROMPT, aside)) ?? app.models.quick(own, prompt, aside)
  }

  if (!app.models.orKey().key) return
  const stop = new AbortController()
  let patience: NodeJS.Timeout
  return app.models.quick(app.store.settings.titleModel, prompt, {
    ...about,
    signal: stop.signal,
    // Where many share a key, people go first, and a title may wait for minutes until it is asked for.
    onSent: () => (patience = setTimeout(() => stop.abort(), PATIENCE_MS).unref()),
    onRetry: () => clearTimeout(patience),
  })
}

function firstExchange(chat: Chat): string {
  const question = chat.messages.find((message) => message.role === 'user')
  const answer = chat.messages.find((message) => message.role === 'assistant')
  return `User: ${messageText(question).slice(0, 800)}\nAssistant: ${messageText(answer).slice(0, 600)}`
}

function cleanTitle(reply: string): string {
  const line = reply.split('\n').findLast((line) => line.trim()) ?? ''
  return line.replace(/^["'#*\s]+/, '').replace(/["'*.\s]+$/, '')
}
