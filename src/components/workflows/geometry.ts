/** Places on the canvas, in its own units. A node's place is its top left corner. */
import type { Point } from '../widgets/moving.ts'

export const NODE_SIZE = { width: 168, height: 64 }
/** Where new nodes go: far enough apart that an edge between two neighbours can be seen. */
const GRID = { margin: 60, columns: 3, across: 210, down: 120 }
/** An edge leaves and arrives level, also between nodes that stand close. */
const LEAST_BEND = 40
/** How far a node's dots reach out beside it. */
const REACH = 12

export const inputOf = ({ x, y }: Point): Point => ({ x, y: y + NODE_SIZE.height / 2 })
export const outputOf = ({ x, y }: Point): Point => ({ x: x + NODE_SIZE.width, y: y + NODE_SIZE.height / 2 })

export function curve(from: Point, to: Point): string {
  const bend = Math.max(LEAST_BEND, Math.abs(to.x - from.x) / 2)
  return `M${from.x} ${from.y}C${from.x + bend} ${from.y} ${to.x - bend} ${to.y} ${to.x} ${to.y}`
}

export const isOnNode = (point: Point, { x, y }: Point): boolean =>
  point.x >= x - REACH && point.x <= x + NODE_SIZE.width && point.y >= y && point.y <= y + NODE_SIZE.height

const overlap = (a: Point, b: Point) =>
  Math.abs(a.x - b.x) < NODE_SIZE.width + 2 * REACH && Math.abs(a.y - b.y) < NODE_SIZE.height

/** The next place of the grid at which a new node covers no other, nor its dots. */
export function freePlace(nodes: Point[]): Point {
  const { margin, columns, across, down } = GRID
  for (let n = nodes.length; ; n++) {
    const place = { x: margin + (n % columns) * across, y: margin + Math.floor(n / columns) * down }
    if (!nodes.some((node) => overlap(node, place))) return place
  }
}
