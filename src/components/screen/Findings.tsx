/** What a model found on a screenshot: as a list beside it, and as numbers on it. */
import { GRID, type ScreenUnderstanding } from '../../../common/files.ts'
import { bringIntoView } from '../widgets/in-view.ts'
import { nameOf, type ScreenItem } from './strokes.ts'

interface FindingsProps {
  understanding: ScreenUnderstanding | undefined
  chosen: ScreenItem | null
  onChoose(item: ScreenItem): void
}

const numbered = (items: ScreenItem[]) => items.map((item, index) => ({ item, number: index + 1 }))

export function Findings({ understanding, chosen, onChoose }: FindingsProps) {
  if (!understanding)
    return <p className="empty">No text or controls listed yet. Use Describe screen or Find controls.</p>
  const { summary, items } = understanding
  return (
    <>
      {summary && <p dir="auto">{summary}</p>}
      {!items.length && <p className="empty">No readable text or controls found on this screen.</p>}
      <ol>
        {numbered(items).map(({ item, number }) => (
          <li key={number}>
            <button
              type="button"
              className="screen-item"
              aria-label={`Show ${nameOf(item)}`}
              aria-pressed={item === chosen}
              onClick={() => onChoose(item)}
            >
              <span>
                {number}. {nameOf(item)}
              </span>
              {item.text !== nameOf(item) && <small>{item.text}</small>}
              <small dir="ltr">{placeOf(item)}</small>
            </button>
          </li>
        ))}
      </ol>
    </>
  )
}

const placeOf = ({ x, y, w, h }: ScreenItem) => `${x},${y}${w || h ? ` · ${w}×${h}` : ''}`

/** Numbered markers, placed from the picture's left edge in every language. */
export function Markers({ understanding, chosen, onChoose }: FindingsProps) {
  return numbered(understanding?.items ?? []).map(({ item, number }) => (
    <button
      key={number}
      ref={item === chosen ? bringIntoView : undefined}
      type="button"
      className="screen-marker"
      style={{ left: `${(100 * item.x) / GRID}%`, top: `${(100 * item.y) / GRID}%` }}
      aria-label={`Marker ${number}: ${nameOf(item)}`}
      aria-pressed={item === chosen}
      onClick={() => onChoose(item)}
    >
      {number}
    </button>
  ))
}
