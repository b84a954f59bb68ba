/** The small words that phrases about the assistant's steps are made of. */
import { excerpt, oneLine } from '../../../common/text.ts'
import type { ToolArgs } from '../../../common/tools.ts'
import { isLimitedWebUser } from '../../store/start.ts'
import { useAppStore } from '../../store/store.ts'

const MAX_QUOTE = 60
const MAX_URL_PATH = 32
const MAX_BROKEN_URL = 60
const READING_METHODS = ['', 'GET', 'HEAD']

/** A value on one line, between quotation marks. */
export const quoteArg = (value: unknown, max = MAX_QUOTE) =>
  `“${excerpt(oneLine(String(value ?? '')), 0, max)}”`

/** A drive ("C:\\") is no scheme, and neither is a host before its port ("localhost:3000"). */
const hasScheme = (text: string) => /^[a-z]{2,}:(?!\d)/i.test(text)

/** Host and path of an address; what follows them may hold a secret. */
export function urlLabel(value: unknown): string {
  const text = String(value ?? '')
  const url = URL.parse(hasScheme(text) ? text : `https://${text}`)
  if (!url) return text.slice(0, MAX_BROKEN_URL)
  return url.hostname.replace(/^www\./, '') + excerpt(url.pathname.replace(/\/$/, ''), 0, MAX_URL_PATH)
}

/** What was attached to a chat, or made in it, has an id in place of a name. */
const FILE_ID = /^(?:.*[/\\]files[/\\])?[fd]_[\w-]{12,16}$/

export const isFileOfChat = (path: unknown) => FILE_ID.test(String(path ?? ''))

export function fileBaseName(path: unknown): string {
  const text = String(path ?? '')
  if (isFileOfChat(text)) return 'a file of this chat'
  return text.split(/[/\\]/).findLast(Boolean) ?? (text || 'a file')
}

/** What was opened: an address, or a file. */
export const targetLabel = (target: unknown) =>
  hasScheme(String(target ?? '')) ? urlLabel(target) : fileBaseName(target)

/** Whether a request only looks. */
export const isReadMethod = ({ method }: ToolArgs) =>
  READING_METHODS.includes(String(method ?? '').toUpperCase())

/** The PC that a step ran on; for a web user "this PC" would be the one in front of them. */
export const pcLabel = (name?: string) =>
  name || (isLimitedWebUser(useAppStore.getState().web) ? 'your PC' : 'this PC')

const TIMES = ['', '', ' twice']
export const timesWord = (n: number) => TIMES[n] ?? ` ${n} times`
