import { useEffect, useRef, useState } from 'react'
import { type CitationSource, citationChipTitle } from '../../../common/chats/citations.ts'

/** Milliseconds that one stays on a number before it tells about its source. */
const OPENS_AFTER = 350
const MAX_EXCERPT = 220

interface CitationChipProps {
  n: number
  source: CitationSource
  onOpen(n: number): void
  onHover?(n: number, on: boolean): void
}

/** The number of a source. It tells about the source when one stays on it. */
export function CitationChip({ n, source, onOpen, onHover }: CitationChipProps) {
  const chip = useRef<HTMLButtonElement>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const [isOpen, setOpen] = useState(false)
  const title = citationChipTitle(source)

  const enter = () => {
    onHover?.(n, true)
    clearTimeout(timer.current)
    timer.current = setTimeout(() => setOpen(true), OPENS_AFTER)
  }
  const leave = () => {
    onHover?.(n, false)
    clearTimeout(timer.current)
    setOpen(false)
  }
  useEffect(() => () => clearTimeout(timer.current), [])

  return (
    <>
      <button
        ref={chip}
        type="button"
        className="reply-cite"
        aria-label={`Source ${n}: ${title}`}
        title={title}
        onPointerEnter={enter}
        onPointerLeave={leave}
        onFocus={enter}
        onBlur={leave}
        onClick={() => onOpen(n)}
      >
        {n}
      </button>
      {isOpen && <SourceCard source={source} chip={chip.current!} />}
    </>
  )
}

function SourceCard({ source, chip }: { source: CitationSource; chip: HTMLElement }) {
  const { title, domain, fileName, kind, snippet, excerpt } = source
  const text = (snippet || excerpt || '').slice(0, MAX_EXCERPT)
  const show = (card: HTMLElement | null) => card?.showPopover({ source: chip })
  return (
    <span ref={show} className="reply-source-card float" role="tooltip" popover="manual">
      <strong>{title}</strong>
      <span>{domain || fileName || kind}</span>
      {text && <span className="my-1 line-clamp-2 whitespace-normal text-ink">{text}</span>}
      <span>Click to open source</span>
    </span>
  )
}
