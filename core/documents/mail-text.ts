/** The words of a saved mail (`.eml`, RFC 5322): who wrote when to whom about what, its text, and what came with it. */
import type { Attachment } from 'postal-mime'
import { plainText } from '../system/plain-text.ts'
import { decodeText } from '../system/text-bytes.ts'

/** `Reply-To` may give a false sender away. */
const SHOWN = ['From', 'Reply-To', 'To', 'Cc', 'Date', 'Subject']
/** Of mails within mails. */
const MOST_LEVELS = 10
/** Some programs write into the plain text only that their mail needs another program. */
const STUB = 1 / 4

const HEADER_LINE = /^(?:[!-9;-~]+:|[ \t])/
/** Nobody begins a letter with these lines. A list may begin with "Received: 3 boxes". */
const BY_PROGRAM =
  /^(?:received:\s*(?:from|by)\s+\S+[.:]\S|return-path:\s*<|message-id:\s*<|mime-version:\s*\d)/im

/** An invitation says when and where, and a returned mail which one it was: the text may leave it out. */
const MORE_TEXT = /^text\/(?:calendar|csv|markdown|rfc822-headers)/
/** What a page does not show. Each piece is searched once, whatever a stranger has left open. "<!-->" only ends a comment. */
const UNSEEN = /<(?:!--(?!>)|(?:style|script|title)\b)/i
const SEEN_AGAIN = /(?:<![^<>]*)?-->|<\/(?:style|script|title)\s*>/i

/** Whether a text file that begins so is a mail. */
export function isMail(start: Uint8Array): boolean {
  const [header, ...rest] = Buffer.from(start)
    .toString('latin1')
    .split(/\r?\n\r?\n/)
  const lines = header.split(/\r?\n/)
  // The last one may have been cut off.
  const whole = rest.length ? lines : lines.slice(0, -1)
  return whole.length > 0 && whole.every((line) => HEADER_LINE.test(line)) && BY_PROGRAM.test(header)
}

/** A file that came with a mail. */
export interface MailFile {
  name: string
  type: string
  content: Uint8Array
}

/** The files that came with it, also with a mail in it, are added to `files`. */
export async function mailText(bytes: Uint8Array, files: MailFile[], level = 0): Promise<string> {
  const { default: PostalMime, decodeWords } = await import('postal-mime')
  const {
    headers,
    text = '',
    html = '',
    attachments,
  } = await PostalMime.parse(bytes, {
    forceRfc822Attachments: true,
  })
  const head = SHOWN.flatMap((name) => {
    const value = headers.find(({ key }) => key === name.toLowerCase())?.value
    return value ? `${name}: ${decodeWords(value)}` : []
  })
  const names = attachments.filter(isFile).flatMap(({ filename }) => filename ?? [])
  if (names.length) head.push(`Attachments: ${names.join(', ')}`)
  const page = textOfPage(html)
  const texts = [text.trim().length > page.length * STUB ? text : page]
  for (const part of attachments) {
    const content = Buffer.from(part.content as ArrayBuffer)
    if (part.mimeType === 'message/rfc822' && level < MOST_LEVELS)
      texts.push(await mailText(content, files, level + 1))
    else if (MORE_TEXT.test(part.mimeType) && part.disposition !== 'attachment')
      texts.push(decodeText(content))
    else if (isFile(part) && part.filename) files.push({ name: part.filename, type: part.mimeType, content })
  }
  return `${head.join('\n')}\n\n${texts.filter(Boolean).join('\n\n').trim()}`
}

/** A picture within the page is no file that came along. */
const isFile = ({ disposition, contentId }: Attachment) => disposition === 'attachment' || !contentId

/** The line breaks of its source mean nothing. */
function textOfPage(html: string): string {
  const [first, ...others] = html.split(UNSEEN)
  const seen = [first, ...others.flatMap((piece) => piece.split(SEEN_AGAIN).slice(1))].join('')
  if (/<pre\b/i.test(seen)) return plainText(seen)
  return plainText(seen.replace(/\s+/g, ' '))
    .replace(/(?<! ) +/g, ' ')
    .replace(/\n /g, '\n')
}
