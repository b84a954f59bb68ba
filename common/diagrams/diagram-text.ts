/** What all kinds of diagrams have in common: the head, the names and the labels. */
import { withoutBoldMarks } from '../marked-text.ts'

/** A name such as `db`, `api-gateway` or `Größe`, as the source of a pattern with the flag `u`. */
export const ID = String.raw`[\p{L}\p{N}_]+(?:[-.][\p{L}\p{N}_]+)*`

/** Whether a text holds a chart or a diagram, as models write them: a block of code in one of two languages. */
export const holdsDrawing = (text: string): boolean => /(?:`{3,}|~{3,}) *(?:vega-?lite|mermaid)\b/i.test(text)

const FRONT_MATTER = /^---[ \t]*\n(.*?)\n---[ \t]*\n/s
const DIRECTIVE = /%%\{.{0,2000}?\}%%/gs
const TITLE = /^title[: ] *(.+)$/m
const TAG = /<\/?(?:b|i|u|em|strong|small|big|code|span|font|div|p|center|sub|sup)(?: [^<>]*)?>/gi
const ENTITIES = new Map(Object.entries({ amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ' }))

export interface Validation {
  ok: boolean
  /** What is wrong, of which the first is shown. */
  errors: string[]
}

interface DiagramText {
  /** The word that says what kind of diagram it is. */
  word: string
  /** The lines from that word on, trimmed, without comments and empty ones. */
  lines: string[]
  /** How far each line is indented: the tree of a mind map is told by nothing else. */
  indents: number[]
  /** The diagram's title; empty when it has none. */
  title: string
}

/** Reads a diagram's head and lines. Models like to put a title, a theme or a comment before the first word. */
export function readDiagramText(source: string): DiagramText {
  const text = source.replaceAll('\r\n', '\n').trim()
  const written = text
    .replace(FRONT_MATTER, '')
    .replace(DIRECTIVE, '')
    .split('\n')
    .filter((line) => /^\s*(?!%%)\S/.test(line))
  const lines = written.map((line) => line.trim())
  const indents = written.map((line) => line.search(/\S/))
  const title = text.match(FRONT_MATTER)?.[1].match(TITLE) ?? lines[1]?.match(TITLE)
  return { word: lines[0]?.split(/[\s;]/)[0] ?? '', lines, indents, title: plainLabel(title?.[1] ?? '') }
}

export const isFlowchart = (word: string) => word === 'flowchart' || word === 'graph'

/** The words of a label without quotes, tags and icons; its lines are parted by line feeds. */
export function plainLabel(written: string): string {
  const text = written
    .trim()
    .replace(/^"`?([^"]*?)`?"$/, '$1')
    .replace(/<br ?\/?>|\\n/gi, '\n')
    .replace(TAG, '')
  return withoutBoldMarks(text)
    .replace(/\bfa[bsr]?:fa-[\w-]+/g, '')
    .replace(/(?:&#?|#)(\d{1,5}|[a-z]{2,4});/g, (whole, name) =>
      /\d/.test(name) ? String.fromCodePoint(Number(name)) : (ENTITIES.get(name) ?? whole),
    )
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
    .join('\n')
}
