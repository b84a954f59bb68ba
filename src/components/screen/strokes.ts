/** What the person draws on a picture. It is kept in fractions of the picture, so no zoom moves it. */
import { type Annotation, MAX_ANNOTATIONS, MAX_POINTS, MIN_REGION } from '../../../common/annotations.ts'
import { GRID, type ScreenUnderstanding } from '../../../common/files.ts'

export const annotationTools = { none: 'None', draw: 'Draw', rect: 'Rectangle', circle: 'Circle' }
export type Tool = keyof typeof annotationTools

export type Point = Annotation['points'][number]
export type ScreenItem = ScreenUnderstanding['items'][number]

export interface Stroke {
  tool: Exclude<Tool, 'none'>
  /** A rectangle and a circle have two: opposite corners. */
  points: Point[]
}

/** The ink becomes part of the picture, so it is the same in every theme. */
export const INK = '#ff3b30'
/** Pixels, as the person sees them. */
export const LINE_WIDTH = 3

const MARK_TYPES = { draw: 'pen', rect: 'box', circle: 'select' } as const
/** How marks of all kinds look; the others show the box that they fill. */
const DRAWN_WITH: Partial<Record<Annotation['type'], Stroke['tool']>> = {
  pen: 'draw',
  highlighter: 'draw',
  arrow: 'draw',
  select: 'circle',
}

export const nameOf = ({ label, text }: ScreenItem) => label || text

export function extended({ tool, points }: Stroke, point: Point): Stroke {
  return { tool, points: tool === 'draw' ? [...points, point] : [points[0], point] }
}

/** A click, or a slip of the mouse, leaves nothing. */
export function isDrawn({ tool, points }: Stroke): boolean {
  const [[x0, y0], [x1, y1]] = points
  if (tool === 'draw') return points.some(([x, y]) => x !== x0 || y !== y0)
  return Math.min(Math.abs(x1 - x0), Math.abs(y1 - y0)) >= MIN_REGION
}

/** A stroke as an SVG path, on a picture of that size. */
export function pathOf({ tool, points }: Stroke, width: number, height: number): string {
  const places = points.map(([x, y]) => [x * width, y * height])
  if (tool === 'draw') return `M${places.join('L')}`
  const [[x0, y0], [x1, y1] = [x0, y0]] = places
  if (tool === 'rect') return `M${x0},${y0}H${x1}V${y1}H${x0}Z`
  const middle = (y0 + y1) / 2
  const half = `A${Math.abs(x1 - x0) / 2},${Math.abs(y1 - y0) / 2} 0 0 0 `
  return `M${x0},${middle}${half}${x1},${middle}${half}${x0},${middle}Z`
}

/** Strokes as marks on a file, which tell a model in numbers where to look. */
export function marksOf(strokes: Stroke[], chosen?: ScreenItem | null): Partial<Annotation>[] {
  return [...(chosen ? [pinOn(chosen)] : []), ...strokes.map(markOf)].slice(0, MAX_ANNOTATIONS)
}

export const markOf = ({ tool, points }: Stroke): Partial<Annotation> => ({
  type: MARK_TYPES[tool],
  points: thinned(points),
  color: INK,
})

export function strokeOf({ type, points, bbox: [x0, y0, x1, y1] }: Annotation): Stroke {
  const tool = DRAWN_WITH[type] ?? 'rect'
  const corners: Point[] = [
    [x0, y0],
    [x1, y1],
  ]
  return { tool, points: tool === 'draw' ? points : corners }
}

function pinOn(item: ScreenItem): Partial<Annotation> {
  const { x, y, w, h } = item
  const corner: Point = [x / GRID, y / GRID]
  return { type: 'pin', points: [corner, [(x + w) / GRID, (y + h) / GRID]], text: nameOf(item), color: INK }
}

function thinned(points: Point[]): Point[] {
  const every = Math.ceil(points.length / MAX_POINTS)
  return points.filter((_, index) => index % every === 0)
}
