/** The first bytes of what model services open. Names and servers often tell another kind. */
const FORMATS: [mime: string, start: RegExp][] = [
  ['image/png', /^\x89PNG/],
  ['image/jpeg', /^\xff\xd8\xff/],
  ['image/gif', /^GIF8/],
  ['image/webp', /^RIFF.{4}WEBP/s],
]
/** Of Base64, enough for the longest of these. */
const START = 16

/** What a model reads in place of any other picture. */
export const UNSEEN_PICTURE =
  'The picture is damaged, or of a kind that models cannot see. Convert it to PNG or JPEG first.'

/**
 * A picture, in Base64, as the data address that shows it to a model; nothing when it is none that a service
 * opens: it would refuse the request, and every later one of the chat.
 */
export function pictureAddress(data: string): string | undefined {
  const start = Buffer.from(data.slice(0, START), 'base64').toString('latin1')
  const mime = FORMATS.find(([, format]) => format.test(start))?.[0]
  return mime && `data:${mime};base64,${data}`
}
