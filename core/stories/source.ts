/** What the writer of a script may read of the text that it retells. */
import { checkStorySource } from '../media/content-check.ts'

/** Characters. A text no longer than a topic is one by another name, and is judged as a whole. */
export const TOPIC = 500

const AFTER_SENTENCE = /(?<=[.!?؟]\s|\n)/

export const LEFT_OUT = 'Some sentences of the text were left out: no video is made of what they say.'

/** One sentence does not cost a long report its video. Fails with the refusal when nothing is left. */
export function allowedSource(source: string): string {
  const verdict = checkStorySource(source)
  if (verdict.ok) return source
  const sentences = source.length > TOPIC ? source.split(AFTER_SENTENCE) : []
  const allowed = sentences.filter((sentence) => checkStorySource(sentence).ok).join('')
  if (!allowed.trim()) throw new Error(verdict.reply)
  return allowed
}
