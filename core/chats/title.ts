import type { App } from '../../common/app.ts'
import type { Chat } from '../../common/chats/chats.ts'
import { messageText } from '../../common/chats/message-text.ts'
import type { ModelRef } from '../../common/models/models.ts'
import { saveListed } from './saving.ts'

const PROMPT =
  'Write a 3-6 word title for this chat. Reply with the title only, no quotes or punctuation at the end.'
const MAX_TOKENS = 400
const PATIENCE_MS = 45_000
const MAX_LENGTH = 80

/** Has a model name the chat after its first exchange; without one it keeps its title. */
export async function writeTitle(app: App, chat: Chat): Promise<void> {
  const prompt = `${PROMPT}\n\n${firstExchange(chat)}`
  for (const ref of await candidates(app, chat)) {
    const reply = await app.models
      .quick(ref, prompt, {
        maxTokens: MAX_TOKENS,
        signal: AbortSignal.timeout(PATIENCE_MS),
        meta: { chatId: chat.id, kind: 'title' },
      })
      .catch(() => '')
    const title = cleanTitle(reply)
    if (!title || title.length > MAX_LENGTH) continue
    // The person may have named it meanwhile.
    if (chat.titled) return
    chat.title = title
    chat.titled = true
    app.events.emit('chat.meta', saveListed(app, chat))
    return
  }
}

async function candidates(app: App, chat: Chat): Promise<ModelRef[]> {
  const models: ModelRef[] = []
  if (app.models.orKey().key) models.push(app.store.settings.titleModel)
  const own = await app.models.resolve(chat.model)
  if (own.provider === 'local') models.push(own)
  return models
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
