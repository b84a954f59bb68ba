/** The pictures of a request: those that its model can see, and only so many as its server takes. */
import type { ContentPart, ModelInfo, ModelMessage } from '../../common/models/models.ts'
import { withContent } from './origins.ts'

const UNSEEN = '[Here is a picture, but this model cannot see pictures.]'
const LEFT_OUT = '[A picture was left out here: the server takes fewer at once. Say so if it matters.]'

const isPicture = ({ type }: ContentPart) => type === 'image_url'

export const countPictures = (messages: ModelMessage[]): number =>
  messages.reduce(
    (sum, { content }) => sum + (typeof content === 'string' ? 0 : content.filter(isPicture).length),
    0,
  )

/** `most` counts for this request alone. The oldest pictures leave first. */
export function withSeenPictures(
  messages: ModelMessage[],
  { vision, inputs, mostPictures = Infinity }: ModelInfo,
  most = mostPictures,
): ModelMessage[] {
  const isBlind = !vision && !inputs?.includes('image')
  let tooMany = isBlind ? Infinity : countPictures(messages) - most
  if (tooMany <= 0) return messages
  const note: ContentPart = { type: 'text', text: isBlind ? UNSEEN : LEFT_OUT }
  return messages.map((message) => {
    const { content } = message
    if (typeof content === 'string' || !content.some(isPicture)) return message
    const parts = content.map((part) => (isPicture(part) && tooMany-- > 0 ? note : part))
    const words = parts.flatMap((part) => (part.type === 'text' ? part.text : []))
    return withContent(message, words.length < parts.length ? parts : words.join('\n\n'))
  })
}
