/** The pictures of a request: those that its model can see, and only so many as its server takes. */
import type { ContentPart, ModelInfo, ModelMessage } from '../../common/models/models.ts'
import { withContent } from './origins.ts'

/**
 * What a model that takes only text reads in place of a picture. Without these words it describes the picture all
 * the same.
 */
export const CANNOT_SEE = {
  attached: 'image, but this model cannot see images.',
  fromTool: 'You cannot see this image: your model takes only text.',
  inRequest: '[Here is a picture, but this model cannot see pictures.]',
}

const isPicture = ({ type }: ContentPart) => type === 'image_url'

const names = new WeakMap<ContentPart, string>()

/** The file that a part shows, so that the model can tell which one it has not seen. */
export const nameMedia = (part: ContentPart, name: string): unknown => names.set(part, name)

/** Stands where a picture, or another file, was left out of a request. */
export function leftOut(part: ContentPart, reason: string): ContentPart {
  const what = names.has(part) ? `"${names.get(part)}"` : isPicture(part) ? 'A picture' : 'A file'
  return { type: 'text', text: `[${what} was left out here: ${reason} Say so if it matters.]` }
}

const TOO_MANY = 'the server takes fewer at once.'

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
  const noteFor = (part: ContentPart): ContentPart =>
    isBlind ? { type: 'text', text: CANNOT_SEE.inRequest } : leftOut(part, TOO_MANY)
  return messages.map((message) => {
    const { content } = message
    if (typeof content === 'string' || !content.some(isPicture)) return message
    const parts = content.map((part) => (isPicture(part) && tooMany-- > 0 ? noteFor(part) : part))
    const words = parts.flatMap((part) => (part.type === 'text' ? part.text : []))
    return withContent(message, words.length < parts.length ? parts : words.join('\n\n'))
  })
}
