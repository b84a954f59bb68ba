import { type Feedback, type FeedbackSummary, modelOf } from '../../common/chats/messages.ts'
import { StatusError } from '../../common/errors.ts'
import { breather } from '../system/breather.ts'
import type { ChatManager } from './chat-manager.ts'
import { saveListed } from './saving.ts'

const MAX_NOTE = 500

/** What the person says of an answer; empty when they say nothing. */
export function readNote(note: unknown = ''): string {
  if (typeof note === 'string' && note.length <= MAX_NOTE) return note
  throw new StatusError(400, `note is too long (max ${MAX_NOTE} characters)`)
}

const isRating = (value: unknown): value is Feedback['rating'] => value === 'up' || value === 'down'

/** Rates an answer, or takes the rating back. */
export function setFeedback(
  { app }: ChatManager,
  chatId: string,
  msgId: string,
  rating: unknown,
  note?: unknown,
): { ok: true; feedback: Feedback | null } {
  const chat = app.store.getChat(chatId)
  if (!chat) throw new StatusError(404, 'Chat not found')
  const message = chat.messages.find((message) => message.id === msgId)
  if (!message) throw new StatusError(404, 'Message not found')
  if (message.role !== 'assistant') throw new StatusError(400, 'Feedback is only for assistant answers')
  if (!isRating(rating) && rating !== null) throw new StatusError(400, 'rating must be "up", "down" or null')
  const words = readNote(note)
  const feedback: Feedback | null = isRating(rating)
    ? { rating, note: words, at: Date.now(), model: modelOf(message) ?? null }
    : null
  if (feedback) message.feedback = feedback
  else delete message.feedback
  const meta = saveListed(app, chat)
  const event = { chatId, msgId, feedback, meta }
  app.events.emit('chat.feedback', event)
  app.events.emit('chat.meta', meta)
  return { ok: true, feedback }
}

export async function feedbackSummary({ app }: ChatManager, owner?: string | null): Promise<FeedbackSummary> {
  const models = new Map<string, { up: number; down: number }>()
  const recentDown: FeedbackSummary['recentDown'] = []
  const breathe = breather()
  for (const listed of app.store.listChats()) {
    if (owner && listed.owner !== owner) continue
    await breathe()
    const chat = app.store.getChat(listed.id)
    for (const message of chat?.messages ?? []) {
      if (message.role !== 'assistant' || !message.feedback) continue
      const { rating, note, at, model } = message.feedback
      if (!isRating(rating)) continue
      const id = model?.id || message.model?.id || 'unknown'
      const counts = models.get(id) ?? { up: 0, down: 0 }
      counts[rating]++
      models.set(id, counts)
      if (rating === 'down')
        recentDown.push({
          chatId: listed.id,
          title: chat?.title || listed.title || 'New chat',
          note: note ?? '',
          at: at ?? message.createdAt ?? 0,
          model: model ?? modelOf(message) ?? null,
        })
    }
  }
  const byModel = [...models]
    .map(([model, { up, down }]) => ({ model, up, down, pct: percent(up, up + down) }))
    .sort((a, b) => b.up + b.down - (a.up + a.down))
  const up = byModel.reduce((sum, model) => sum + model.up, 0)
  const down = byModel.reduce((sum, model) => sum + model.down, 0)
  return {
    total: up + down,
    up,
    down,
    helpfulPct: percent(up, up + down),
    byModel,
    recentDown: recentDown.sort((a, b) => b.at - a.at),
  }
}

const percent = (part: number, whole: number) => (whole ? Math.round((part / whole) * 100) : 0)
