/** What becomes of dictated words before they stand in the message box. */
import { oneLine, upperFirst } from '../text.ts'

const CODE_SPAN = /`[^`]*`/g
/** Of private use: nobody says it. */
const SPAN_MARK = '\uE000'

const TIDYINGS: [RegExp, string][] = [
  [/^(?:(?:um|uh|er|ah|hmm|mm)m*[, ]+)+/i, ''],
  // A word said twice.
  [/(?<![\p{L}\p{N}'’-])(\p{L}[\p{L}'’]*) \1(?![\p{L}\p{N}'’-])/giu, '$1'],
  [/ ([.,!?;:])/g, '$1'],
  [/([,!?;])(?=\p{L})/gu, '$1 '],
  // Not within "node.js" or "U.S."
  [/([.:])(?=\p{Lu}(?!\.))/gu, '$1 '],
]

/** Without fillers and stutters, spaced and closed like a sentence. Code spans stay as they are. */
export function cleanTranscript(transcript: string): string {
  const spans = transcript.match(CODE_SPAN) ?? []
  let text = oneLine(transcript.replace(CODE_SPAN, SPAN_MARK))
  for (const [pattern, replacement] of TIDYINGS) text = text.replace(pattern, replacement)
  if (!text) return ''
  if (!/[.!?]["”]?$/.test(text)) text += '.'
  return upperFirst(text).replaceAll(SPAN_MARK, () => spans.shift() ?? '')
}

/** The recogniser punctuates commands like any words: their marks go with them. */
const SEND_IT = /(?<=^|[.!?])\s*send it\b[.,!?]*|,?\s*\bsend it\b/gi
const DELETE_THAT = /\bdelete that\b[.,!?]*/i
const NEW_LINE = /\bnew line\b[.,!?]*/gi
const LAST_SENTENCE = /[^.!?\n]*[.!?\n]?\s*$/

interface SpokenCommandOptions {
  /** Only then "send it" is a command. */
  handsFree?: boolean
  /** What stands in the box already. */
  draft?: string
}

/** Carries out "delete that" and "new line", and tells whether "send it" was said. */
export function parseSpokenCommands(
  spoken: string,
  { handsFree = false, draft = '' }: SpokenCommandOptions = {},
): { text: string; action: 'send' | null } {
  const unsent = handsFree && (draft || spoken).trim() ? spoken.replace(SEND_IT, '') : spoken
  const text = unsent
    .split(DELETE_THAT)
    .reduce((before, after) => before.replace(LAST_SENTENCE, '') + after)
    .replace(NEW_LINE, '\n')
  return { text: text.trim(), action: unsent === spoken ? null : 'send' }
}

/** What was dictated, behind what stands there. */
export const withDictated = (text: string, heard: string): string =>
  text.trim() ? `${text.trimEnd()} ${heard}` : heard
