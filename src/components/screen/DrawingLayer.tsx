import { type PointerEvent, useState } from 'react'
import { GRID } from '../../../common/files.ts'
import { clamp } from '../../../common/numbers.ts'
import { extended, INK, isDrawn, LINE_WIDTH, type Point, pathOf, type Stroke, type Tool } from './strokes.ts'

/** The decimals of a place, finer than a pixel. A model gets the numbers as they are. */
const DECIMALS = 4

interface DrawingLayerProps {
  tool: Tool
  strokes: Stroke[]
  onStroke(stroke: Stroke): void
}

/** Lies exactly over the picture, at any size. */
export function DrawingLayer({ tool, strokes, onStroke }: DrawingLayerProps) {
  const [drawing, setDrawing] = useState<Stroke | null>(null)

  function begin(event: PointerEvent) {
    if (tool !== 'none' && event.button === 0) setDrawing({ tool, points: [pointOf(event)] })
  }

  function goOn(event: PointerEvent) {
    const point = pointOf(event)
    setDrawing((stroke) => stroke && extended(stroke, point))
  }

  function end(event: PointerEvent) {
    if (!drawing) return
    const stroke = extended(drawing, pointOf(event))
    if (isDrawn(stroke)) onStroke(stroke)
    setDrawing(null)
  }

  const paths = [...strokes, ...(drawing ? [drawing] : [])].map((stroke) => pathOf(stroke, GRID, GRID))
  return (
    <svg
      className="screen-layer"
      role="img"
      aria-label="Annotation canvas"
      data-draws={tool !== 'none' || undefined}
      viewBox={`0 0 ${GRID} ${GRID}`}
      preserveAspectRatio="none"
      onPointerDown={begin}
      onPointerMove={goOn}
      onPointerUp={end}
      onPointerLeave={end}
      onPointerCancel={() => setDrawing(null)}
    >
      <path d={paths.join('')} stroke={INK} strokeWidth={LINE_WIDTH} />
    </svg>
  )
}

function pointOf({ clientX, clientY, currentTarget }: PointerEvent): Point {
  const { left, top, width, height } = currentTarget.getBoundingClientRect()
  const inside = (fraction: number) => Number(clamp(fraction, 0, 1).toFixed(DECIMALS))
  return [inside((clientX - left) / width), inside((clientY - top) / height)]
}
