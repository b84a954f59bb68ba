import { Copy, History, Pencil, Pin, PinOff, Trash2 } from 'lucide-react'
import { type KeyboardEvent, memo, startTransition, useOptimistic, useRef, useState } from 'react'
import type { ChatCanvasCard } from '../../../common/canvas.ts'
import { IconButton } from '../widgets/buttons.tsx'
import { Badge } from '../widgets/marks.tsx'
import { type Point, shifted, takeArrow, useDrag } from '../widgets/moving.ts'
import type { BoardActions } from './board-actions.ts'
import { CardBody, CardFacts, CardHistory } from './CardBody.tsx'
import { CardEditor, isHalfEdited, LinkRow } from './card-forms.tsx'

/** A press that moved no further, in pixels, was a click. */
const CLICK_SLACK = 3
const KEY_STEP = 10
const ICON = 15

interface CanvasCardProps {
  card: ChatCanvasCard
  chatId: string
  actions: BoardActions
  zoom: number
  isSelected: boolean
  /** The board's cards; only the selected one offers links to them. */
  linkable?: ChatCanvasCard[]
  onSelect(id: string): void
}

type Patch = Partial<ChatCanvasCard>

export const CanvasCard = memo(function CanvasCard(props: CanvasCardProps) {
  const { chatId, actions, zoom, isSelected, linkable, onSelect } = props
  // A change shows at once and the next one builds on it; one that fails is taken back.
  const [card, assume] = useOptimistic(props.card, (card, patch: Patch) => ({ ...card, ...patch }))
  const [draggedTo, setDraggedTo] = useState<Point>()
  const [isEditing, setEditing] = useState(() => isHalfEdited(props.card.id))
  const [showsHistory, setShowsHistory] = useState(false)
  const element = useRef<HTMLElement>(null)
  const { id, title, pinned } = card
  const { x, y } = draggedTo ?? card

  const update = (patch: Patch, success?: string) =>
    startTransition(async () => {
      assume(patch)
      await actions.update(id, patch, success)
    })

  const dragging = useDrag(() => {
    if (isEditing) return
    onSelect(id)
    return {
      move: (by) => setDraggedTo(shifted(card, by, 1 / zoom)),
      end(by) {
        if (by && Math.abs(by.x) + Math.abs(by.y) > CLICK_SLACK) update(shifted(card, by, 1 / zoom))
        setDraggedTo(undefined)
      },
    }
  })

  function press(event: KeyboardEvent): void {
    if (event.target !== event.currentTarget || isEditing) return
    const direction = takeArrow(event)
    if (direction) update(shifted(card, direction, event.shiftKey ? 1 : KEY_STEP))
    if (event.key !== 'Enter') return
    event.preventDefault()
    setEditing(true)
  }

  function endEditing(): void {
    if (element.current?.matches(':focus-within')) element.current.focus()
    setEditing(false)
  }

  function remove(): Promise<boolean> {
    // The keyboard stays on the board when its card goes.
    element.current?.closest<HTMLElement>('.canvas-surface')?.focus()
    return actions.remove(id)
  }

  return (
    <article
      ref={element}
      className="card stack canvas-card"
      style={{ transform: `translate(${x}px, ${y}px)`, width: card.w }}
      aria-label={`Canvas card ${title}`}
      aria-current={isSelected || undefined}
      data-dragged={draggedTo && ''}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keys move and edit it
      tabIndex={0}
      onFocus={() => onSelect(id)}
      onKeyDown={press}
    >
      <header {...dragging}>
        <h3 className="truncate" title={title} dir="auto">
          {title}
        </h3>
        <small>{card.type}</small>
        {pinned && <Badge tone="accent">Pinned</Badge>}
      </header>
      {isEditing ? (
        <CardEditor
          card={card}
          onSave={(body) => actions.update(id, { body }, 'Card saved')}
          onEnd={endEditing}
        />
      ) : (
        <>
          <CardBody card={card} chatId={chatId} onToggle={(body) => update({ body })} />
          <CardFacts card={card} />
          {showsHistory && <CardHistory card={card} />}
          <footer>
            <IconButton
              icon={Pencil}
              size={ICON}
              label={`Edit card ${title}`}
              title="Edit"
              onClick={() => setEditing(true)}
            />
            <IconButton
              icon={pinned ? PinOff : Pin}
              size={ICON}
              label={pinned ? 'Unpin from chat context' : 'Pin to chat context'}
              onClick={() => update({ pinned: !pinned }, pinned ? 'Unpinned' : 'Pinned to chat context')}
            />
            <IconButton
              icon={History}
              size={ICON}
              label={`History for ${title}`}
              title="History"
              aria-pressed={showsHistory}
              onClick={() => setShowsHistory(!showsHistory)}
            />
            <IconButton
              icon={Copy}
              size={ICON}
              label={`Duplicate card ${title}`}
              title="Duplicate"
              onClick={() => actions.duplicate(card)}
            />
            <IconButton
              icon={Trash2}
              size={ICON}
              label={`Delete card ${title}`}
              title="Delete"
              onClick={remove}
            />
          </footer>
          {linkable && linkable.length > 1 && (
            <LinkRow
              card={card}
              cards={linkable}
              onLink={(link) => update({ links: [...card.links, link] }, 'Link added')}
            />
          )}
        </>
      )}
    </article>
  )
})
