import type { ChatMessage } from './messages.ts'

/** What a message says, without its steps and thoughts. */
export function messageText(message: ChatMessage | null | undefined): string {
  if (!message) return ''
  if (message.role === 'user') return message.text || ''
  const texts = (message.parts ?? []).flatMap((part) => (part.type === 'text' ? [part.text] : []))
  return texts.join('\n\n')
}
