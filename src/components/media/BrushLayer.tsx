import { type PointerEvent, type RefObject, useRef } from 'react'
import { LAYER, paint, type Stroke } from './mask.ts'

interface BrushLayerProps {
  /** Grows as the person brushes. */
  strokes: RefObject<Stroke[]>
  onUnavailable(): void
}

/** Lies over the picture to edit, and shows just what the mask will mark. */
export function BrushLayer({ strokes, onUnavailable }: BrushLayerProps) {
  const drawn = useRef<Stroke>(null)

  function extend({ currentTarget: layer, clientX, clientY }: PointerEvent<HTMLCanvasElement>) {
    const pen = layer.getContext('2d')
    if (!pen || !drawn.current) return
    const { left, top, width, height } = layer.getBoundingClientRect()
    const onLayer = (share: number) => Math.round(share * LAYER)
    drawn.current.push([onLayer((clientX - left) / width), onLayer((clientY - top) / height)])
    pen.clearRect(0, 0, LAYER, LAYER)
    paint(pen, strokes.current, getComputedStyle(layer).color)
  }

  function begin(event: PointerEvent<HTMLCanvasElement>) {
    if (event.button) return
    if (!event.currentTarget.getContext('2d')) return onUnavailable()
    event.currentTarget.setPointerCapture(event.pointerId)
    drawn.current = []
    strokes.current.push(drawn.current)
    extend(event)
  }

  return (
    <canvas
      width={LAYER}
      height={LAYER}
      role="img"
      aria-label="Brush select area to edit"
      onPointerDown={begin}
      onPointerMove={extend}
      onLostPointerCapture={() => {
        drawn.current = null
      }}
    />
  )
}
