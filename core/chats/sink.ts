import type { App } from '../../common/app.ts'
import type { Chat } from '../../common/chats/chats.ts'
import type { AssistantMessage, TextPart } from '../../common/chats/messages.ts'
import type { Sink } from '../../common/tools.ts'

/** Writes a run into its answer and streams it to the interface. */
export function chatSink(app: App, chat: Chat, answer: AssistantMessage): Sink {
  const ids = { chatId: chat.id, msgId: answer.id }
  return {
    addPart(part) {
      const index = answer.parts.push(part) - 1
      app.events.emit('msg.part', { ...ids, index, part })
      app.store.saveChat(chat)
      return index
    },
    appendText(index, text) {
      const part = answer.parts[index] as TextPart
      const at = part.text.length
      part.text += text
      app.events.delta('msg.delta', `m:${answer.id}:${index}`, { ...ids, index, at }, text)
      app.store.touchChat(chat)
    },
    updatePart(index, patch) {
      Object.assign(answer.parts[index], patch)
      app.events.emit('msg.update', { ...ids, index, patch })
      app.store.saveChat(chat)
    },
    announceRetry(retry) {
      answer.retry = retry
      app.events.emit('msg.retry', { ...ids, retry })
    },
    setUsage(usage) {
      answer.usage = { ...usage }
    },
  }
}
