/** The words of a saved mail (`.eml`, RFC 5322): who wrote when to whom about what, and its text. No attachment. */
import { plainText } from '../schedules/ics/plain-text.ts'
import { decodeText } from '../system/text-bytes.ts'

const SHOWN = ['From', 'To', 'Date', 'Subject']
/** Of parts within parts, and beside each other. */
const MOST_LEVELS = 10
const MOST_PARTS = 100
/** "=?utf-8?Q?M=C3=BCller?=". The gap between two of them is none. */
const ENCODED_WORD = /=\?([\w-]{1,40})\?([QB])\?([^?\s]*)\?=(?:\s+(?==\?))?/gi

interface Part {
  headers: Map<string, string>
  body: string
}

/** Bytes stand as one letter each until a part has said what they mean. */
export function mailText(bytes: Buffer): string {
  const mail = partOf(bytes.toString('latin1'))
  const head = SHOWN.flatMap((name) => {
    const value = mail.headers.get(name.toLowerCase())
    return value ? `${name}: ${withoutCodes(value)}` : []
  })
  return `${head.join('\n')}\n\n${textOf(mail).trim()}`
}

function partOf(text: string): Part {
  const end = /\r?\n\r?\n/.exec(text)
  const lines = text
    .slice(0, end?.index)
    .replace(/\r?\n[ \t]+/g, ' ')
    .split(/\r?\n/)
  const headers = lines.flatMap((line): [string, string][] => {
    const colon = line.indexOf(':')
    return colon > 0 ? [[line.slice(0, colon).toLowerCase(), line.slice(colon + 1).trim()]] : []
  })
  return { headers: new Map(headers), body: end ? text.slice(end.index + end[0].length) : '' }
}

/** The plain text where there is one, else that of the formatted page. */
function textOf({ headers, body }: Part, level = 0): string {
  const type = headers.get('content-type') ?? 'text/plain'
  const parameter = (name: string) => new RegExp(`;\\s*${name}="?([^";]+)`, 'i').exec(type)?.[1].trim()
  if (level === MOST_LEVELS) return ''
  if (/^message\/rfc822/i.test(type)) return textOf(partOf(body), level + 1)
  const boundary = /^multipart\//i.test(type) && parameter('boundary')
  if (boundary) {
    const parts = body
      .split(`--${boundary}`)
      .slice(1, MOST_PARTS)
      .map((part) => partOf(part.replace(/^[ \t]*\r?\n/, '')))
    const texts = parts.map((part) => textOf(part, level + 1))
    const isPlain = ({ headers }: Part) => !/^text\/html/i.test(headers.get('content-type') ?? '')
    const plain = texts.filter((text, at) => text.trim() && isPlain(parts[at]))
    return (plain.length ? plain : texts).join('\n')
  }
  if (!/^text\//i.test(type) || /^attachment/i.test(headers.get('content-disposition') ?? '')) return ''
  const text = decoded(bytesOf(body, headers.get('content-transfer-encoding')), parameter('charset'))
  return /^text\/html/i.test(type) ? plainText(text.slice(Math.max(0, text.search(/<body\b/i)))) : text
}

function bytesOf(body: string, encoding = ''): Buffer {
  if (/^base64/i.test(encoding)) return Buffer.from(body, 'base64')
  const text = /^quoted-printable/i.test(encoding) ? withoutHex(body.replace(/=[ \t]*\r?\n/g, '')) : body
  return Buffer.from(text, 'latin1')
}

const withoutHex = (text: string) =>
  text.replace(/=([\da-f]{2})/gi, (_, hex: string) => String.fromCharCode(Number.parseInt(hex, 16)))

function decoded(bytes: Buffer, charset = ''): string {
  try {
    return new TextDecoder(charset).decode(bytes)
  } catch {
    return decodeText(bytes)
  }
}

const withoutCodes = (header: string) =>
  header.replace(ENCODED_WORD, (_, charset: string, kind: string, word: string) =>
    decoded(
      /b/i.test(kind)
        ? Buffer.from(word, 'base64')
        : Buffer.from(withoutHex(word.replaceAll('_', ' ')), 'latin1'),
      charset,
    ),
  )
