/** The marks that a person draws on the pages of an upload, and the rules that make one out of any input. */
import { uid } from './ids.ts'
import { clamp, numberOf } from './numbers.ts'
import { isRecord } from './records.ts'
import { asText, oneLine } from './text.ts'

const ANNOTATION_TYPES = ['pen', 'highlighter', 'box', 'arrow', 'note', 'pin', 'crop', 'select'] as const
type AnnotationType = (typeof ANNOTATION_TYPES)[number]

/** Fractions of the page's width and height. */
type Point = [x: number, y: number]

export interface Annotation {
  id: string
  type: AnnotationType
  page: number
  points: Point[]
  bbox: [x0: number, y0: number, x1: number, y1: number]
  text: string
  color: string
  author: string
  createdAt: number
}

export const MAX_ANNOTATIONS = 500
export const MAX_POINTS = 2000
const MAX_PAGE = 10_000
const MAX_ID = 64
const MAX_TEXT = 2000
const MAX_AUTHOR = 200
/** Marks that enclose something, so that a slip of the mouse does not make one. */
const REGIONS = new Set<AnnotationType>(['box', 'crop', 'select'])
export const MIN_REGION = 0.005
const COLOR = /^(#[\da-f]{3,8}|[a-z]{3,24})$/i
const DEFAULT_COLOR = '#e11d48'

/** All marks of a list, cleaned; or the failure of the first that is none. */
export function validateAnnotations(list: unknown): Annotation[] {
  if (!Array.isArray(list)) throw new Error('annotations must be an array')
  if (list.length > MAX_ANNOTATIONS) throw new Error(`at most ${MAX_ANNOTATIONS} annotations per file`)
  return list.map(validateAnnotation)
}

export function validateAnnotation(raw: unknown): Annotation {
  if (!isRecord(raw)) throw new Error('annotation must be an object')
  const name = asText(raw.type).toLowerCase()
  const type = ANNOTATION_TYPES.find((known) => known === name)
  if (!type) throw new Error(`unknown annotation type: ${name}`)

  const points = normPoints(raw.points)
  const xs = points.map(([x]) => x)
  const ys = points.map(([, y]) => y)
  const [x0, y0, x1, y1] = [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)]
  if (REGIONS.has(type) && Math.min(x1 - x0, y1 - y0) < MIN_REGION)
    throw new Error(`${type} needs a minimum 0.5% width/height`)

  const page = Math.floor(numberOf(raw.page))
  const color = asText(raw.color).trim()
  const createdAt = numberOf(raw.createdAt)
  return {
    id: cleanText(raw.id, MAX_ID) || uid('a_'),
    type,
    page: page >= 1 && page <= MAX_PAGE ? page : 1,
    points,
    bbox: [x0, y0, x1, y1],
    text: cleanText(raw.text ?? raw.label, MAX_TEXT),
    color: COLOR.test(color) ? color : DEFAULT_COLOR,
    author: cleanText(raw.author ?? 'user', MAX_AUTHOR),
    createdAt: createdAt && Number.isFinite(createdAt) ? createdAt : Date.now(),
  }
}

function normPoints(list: unknown): Point[] {
  const fits = Array.isArray(list) && list.length >= 2 && list.length <= MAX_POINTS
  if (!fits || !list.every(isPoint)) throw new Error('points must be 2+ normalized [x,y] 0-1 pairs')
  return list.map((point) => [clamp01(point.x ?? point[0]), clamp01(point.y ?? point[1])])
}

/** `[x, y]` or `{ x, y }`. */
const isPoint = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && !!value
const clamp01 = (value: unknown) => clamp(numberOf(value), 0, 1)
/** The cut may fall inside an emoji, and providers refuse half of one. */
const cleanText = (value: unknown, max: number) => oneLine(asText(value)).slice(0, max).toWellFormed()
