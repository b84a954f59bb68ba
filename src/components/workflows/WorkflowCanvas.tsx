import { Minus, Plus } from 'lucide-react'
import { useEffect, useEffectEvent } from 'react'
import type { Graph } from '../../../common/workflows/workflow.ts'
import { ActionButton, IconButton } from '../widgets/buttons.tsx'
import { shifted, useDrag } from '../widgets/moving.ts'
import { type PanZoom, usePanZoom } from '../widgets/pan-zoom.ts'
import { CanvasNode } from './CanvasNode.tsx'
import { curve, inputOf, outputOf } from './geometry.ts'
import { type Joining, useJoining } from './use-joining.ts'

const ZOOM = { least: 0.3, most: 2.5, button: 1.2, wheelUp: 1.1, wheelDown: 0.9 }
const HOME = { x: 20, y: 20 }

export interface GraphProps {
  graph: Graph
  selectedId: string | null
  onSelect(id: string | null): void
}

export function WorkflowCanvas({ graph, selectedId, onSelect }: GraphProps) {
  const view = usePanZoom(ZOOM, HOME)
  const joining = useJoining(graph, view)
  const { pan, zoom } = view
  const panning = useDrag(({ target, currentTarget }) => {
    if (target !== currentTarget) return
    onSelect(null)
    return { move: (by) => view.setPan(shifted(pan, by)) }
  })
  useWheelZoom(view)

  return (
    <div className="workflows-canvas" onPointerMove={joining.follow}>
      <div
        ref={view.area}
        className="dotted-surface"
        dir="ltr"
        role="application"
        aria-label="Workflow canvas. Drag nodes, or use the list view for full keyboard control."
        style={{ backgroundPosition: `${pan.x}px ${pan.y}px` }}
        {...panning}
      >
        <div className="workflows-layer" style={{ translate: `${pan.x}px ${pan.y}px`, scale: zoom }}>
          <Edges {...{ graph, selectedId, joining }} />
          {graph.nodes.map((node) => (
            <CanvasNode
              key={node.id}
              {...{ node, view, joining }}
              isSelected={node.id === selectedId}
              onSelect={() => onSelect(node.id)}
            />
          ))}
        </div>
      </div>
      {!graph.nodes.length && (
        <p className="empty">
          Add nodes from the palette, then click a node's right dot and another node's left dot to connect
          them.
        </p>
      )}
      <div className="workflows-hint" role="status">
        {joining.source && (
          <p className="float">
            Now click the input (left side) of the next node
            <ActionButton size="sm" variant="ghost" onClick={joining.cancel}>
              Cancel
            </ActionButton>
          </p>
        )}
      </div>
      <div className="float workflows-zoom" data-steps>
        <IconButton
          icon={Plus}
          label="Zoom in"
          onClick={() => view.changeZoom((zoom) => zoom * ZOOM.button)}
        />
        <IconButton
          icon={Minus}
          label="Zoom out"
          onClick={() => view.changeZoom((zoom) => zoom / ZOOM.button)}
        />
        <ActionButton size="sm" variant="ghost" aria-label="Reset view" onClick={view.reset}>
          Reset
        </ActionButton>
      </div>
    </div>
  )
}

/** React's own listener could not keep the panel from scrolling as well. */
function useWheelZoom({ area, changeZoom }: PanZoom): void {
  const turn = useEffectEvent((event: WheelEvent) => {
    event.preventDefault()
    if (event.deltaY) changeZoom((zoom) => zoom * (event.deltaY < 0 ? ZOOM.wheelUp : ZOOM.wheelDown))
  })
  useEffect(() => {
    const surface = area.current!
    const listener = (event: WheelEvent) => turn(event)
    surface.addEventListener('wheel', listener, { passive: false })
    return () => surface.removeEventListener('wheel', listener)
  }, [area])
}

function Edges({ graph, selectedId, joining }: Omit<GraphProps, 'onSelect'> & { joining: Joining }) {
  const nodes = new Map(graph.nodes.map((node) => [node.id, node]))
  const { source, looseEnd } = joining
  return (
    <svg className="workflows-edges" aria-hidden="true">
      {graph.edges.map((edge) => {
        const [from, to] = [nodes.get(edge.from), nodes.get(edge.to)]
        const isOfSelected = edge.from === selectedId || edge.to === selectedId
        return (
          from &&
          to && (
            <path
              key={edge.id}
              d={curve(outputOf(from), inputOf(to))}
              data-selected={isOfSelected || undefined}
            />
          )
        )
      })}
      {source && looseEnd && <path d={curve(outputOf(source), looseEnd)} data-loose />}
    </svg>
  )
}
