import { Fragment, type ReactNode } from 'react'
import { useInViewWhen } from './in-view.ts'
import './found-list.css'

interface FoundListProps<Item> {
  id: string
  label: string
  items: readonly Item[]
  /** The place of the marked item, which the arrow keys move. */
  index: number
  onPoint(index: number): void
  onPick(item: Item): void
  groupOf(item: Item): string
  /** The id of an item's row, for `aria-activedescendant`. */
  rowId(item: Item): string
  nameOf?(item: Item): string
  children(item: Item): ReactNode
}

/** What a search box has found, group after group. It stands in a `found` place, under the box, which keeps the focus. */
export function FoundList<Item extends { id: string }>(props: FoundListProps<Item>) {
  const { id, label, items, index, onPoint, onPick, groupOf, rowId, nameOf, children } = props
  return (
    <div id={id} role="listbox" aria-label={label}>
      {items.map((item, at) => (
        <Fragment key={item.id}>
          {(!at || groupOf(item) !== groupOf(items[at - 1])) && <h3 role="presentation">{groupOf(item)}</h3>}
          <Row
            id={rowId(item)}
            name={nameOf?.(item)}
            isMarked={at === index}
            onPoint={() => at !== index && onPoint(at)}
            onPick={() => onPick(item)}
          >
            {children(item)}
          </Row>
        </Fragment>
      ))}
    </div>
  )
}

interface RowProps {
  id: string
  name?: string
  isMarked: boolean
  onPoint(): void
  onPick(): void
  children: ReactNode
}

function Row({ id, name, isMarked, onPoint, onPick, children }: RowProps) {
  const row = useInViewWhen<HTMLButtonElement>(isMarked)
  return (
    <button
      ref={row}
      id={id}
      type="button"
      className="row"
      role="option"
      aria-selected={isMarked}
      aria-label={name}
      tabIndex={-1}
      onMouseDown={(event) => event.preventDefault()}
      onMouseMove={onPoint}
      onClick={onPick}
    >
      {children}
    </button>
  )
}

/** The pieces of a text, of which every second one is what was searched for. */
export const marked = (pieces: string[]) =>
  // biome-ignore lint/suspicious/noArrayIndexKey: pieces have no other name
  pieces.map((piece, index) => (index % 2 ? <mark key={index}>{piece}</mark> : piece))
