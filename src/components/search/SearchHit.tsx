import { extensionOf } from '../../../common/files.ts'
import { plainLine } from '../../../common/markdown.ts'
import type { SearchResult } from '../../../common/search.ts'
import { factsLine } from '../../../common/text.ts'
import { isPaired, matchingPieces } from '../../../common/words.ts'
import { formatLocalDate } from '../widgets/date-time.ts'
import { useInViewWhen } from '../widgets/in-view.ts'
import { KINDS } from './kinds.ts'

const SHORTEST_MARK = 3

interface SearchHitProps {
  id: string
  hit: SearchResult
  query: string
  isSelected: boolean
  onPoint(): void
  onPick(): void
}

export function SearchHit({ id, hit, query, isSelected, onPoint, onPick }: SearchHitProps) {
  const { type, title, snippet, ts } = hit
  // A file's subtitle is its MIME type, which tells people nothing.
  const subtitle = type === 'file' ? extensionOf(title).toUpperCase() : hit.subtitle
  const Icon = KINDS[type].icon
  const option = useInViewWhen<HTMLButtonElement>(isSelected)
  return (
    <button
      ref={option}
      id={id}
      type="button"
      className="row search-hit"
      role="option"
      aria-selected={isSelected}
      // The search box keeps the focus.
      tabIndex={-1}
      onMouseDown={(event) => event.preventDefault()}
      onMouseMove={onPoint}
      onClick={onPick}
    >
      <Icon />
      <span>
        <bdi>{title}</bdi>
        <span dir="auto">{marked((type === 'file' ? snippet : plainLine(snippet)) || subtitle, query)}</span>
        <small>{factsLine(subtitle, ts && formatLocalDate(ts))}</small>
      </span>
    </button>
  )
}

function marked(text: string, query: string) {
  const words = query.split(/\s+/).filter((word) => word.length >= SHORTEST_MARK || isPaired(word))
  return matchingPieces(text, words).map((piece, index) =>
    // biome-ignore lint/suspicious/noArrayIndexKey: pieces have no other name
    index % 2 ? <mark key={index}>{piece}</mark> : piece,
  )
}
