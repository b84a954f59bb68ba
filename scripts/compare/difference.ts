import type { Program } from './program.ts'

/** What is shown of a difference: lines, and characters of each. */
const LINES = 12
const CHARACTERS = 300
/** What a long line shows before it begins to differ. */
const LEAD = 40

const MINUTE = 60_000

/** Without what differs from run to run and means nothing: places, ids, times, speeds. */
export function plain(outcome: string, { url, outside, home }: Program): string {
  const minutes = [0, 1, 2].map((ago) => new Date(Date.now() - ago * MINUTE).toTimeString().slice(0, 5))
  return outcome
    .replaceAll(home, 'HOME')
    .replaceAll(url, 'PROGRAM')
    .replaceAll(outside.web.origin, 'WEB')
    .replace(/^\[Local time: .*\]$/gm, '')
    .replace(/\bcall_fake_\d+/g, 'ID')
    .replace(/\b[a-z]{1,8}_(?=[\w-]*[A-Z\d])[\w-]{12,16}(?![\w-])/g, 'ID')
    .replace(/\b\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d+Z|\b1[6-9]\d{11}\b/g, 'TIME')
    .replace(new RegExp(`\\b(${minutes.join('|')})(:\\d\\d)?\\b`, 'g'), 'NOW')
    .replace(/\b\d+(\.\d+)? ?(ms|s|tok\/s)\b/g, 'N $2')
    .replace(/[ \t]+$/gm, '')
    .trim()
}

/** The lines that only one of two outcomes has, each from where it begins to differ. */
export function difference(before: string, after: string): string {
  const both = [before, after].map((text) => text.split('\n'))
  const own = both.map((lines, i) => lines.filter((line) => !both[1 - i].includes(line)))
  // Where no line is new, their order differs.
  const sides = own.flat().length ? own : both
  return sides
    .flatMap((lines, i) => {
      const sign = '-+'[i]
      const shown = lines
        .slice(0, LINES)
        .map((line, at) => `  ${sign} ${fromDifference(line, sides[1 - i][at])}`)
      return lines.length > LINES ? [...shown, `  ${sign} … and ${lines.length - LINES} more lines`] : shown
    })
    .join('\n')
}

function fromDifference(line: string, other = ''): string {
  let same = 0
  while (same < line.length && line[same] === other[same]) same++
  const start = same > 2 * LEAD ? same - LEAD : 0
  return `${start ? '…' : ''}${line.slice(start, start + CHARACTERS)}`
}
