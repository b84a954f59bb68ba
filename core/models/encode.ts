import { randomUUID } from 'node:crypto'
import type { ContentPart, ModelMessage } from '../../common/models/models.ts'

/** Longer texts are encoded once for all requests that carry them: a swarm shares one over thousands. */
const BIG_TEXT = 100_000

/** Stands in for a big text until the rest is encoded. */
const PLACE = randomUUID()

type TextPart = Extract<ContentPart, { type: 'text' }>

const encoded = new WeakMap<TextPart, Buffer>()

/** The body as JSON, in pieces to be sent one after the other. */
export function encodeBody(body: { messages: ModelMessage[] }): Buffer[] {
  const big: TextPart[] = []
  const shorten = (part: ContentPart): ContentPart => {
    if (!isBig(part)) return part
    big.push(part)
    return { ...part, text: PLACE }
  }
  const messages = body.messages.map((message) =>
    Array.isArray(message.content) && message.content.some(isBig)
      ? { ...message, content: message.content.map(shorten) }
      : message,
  )
  const [first, ...others] = toJson({ ...body, messages }).split(`"${PLACE}"`)
  return [Buffer.from(first), ...others.flatMap((piece, i) => [encodeText(big[i]), Buffer.from(piece)])]
}

const isBig = (part: ContentPart): part is TextPart => part.type === 'text' && part.text.length > BIG_TEXT

function encodeText(part: TextPart): Buffer {
  let bytes = encoded.get(part)
  if (!bytes) encoded.set(part, (bytes = Buffer.from(toJson(part.text))))
  return bytes
}

/** Half a character, as cuts leave it, shows as an escape in the JSON, and model servers refuse it. */
function toJson(value: unknown): string {
  const json = JSON.stringify(value)
  if (!json.includes('\\ud')) return json
  return JSON.stringify(value, (_, field) => (typeof field === 'string' ? field.toWellFormed() : field))
}
