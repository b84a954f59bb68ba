import { useRef, useState } from 'react'
import type { LibrarySource } from '../../../common/chats/messages.ts'
import { StatusError } from '../../../common/errors.ts'
import { type LibraryPassage, placeOf } from '../../../common/knowledge.ts'
import { api, post } from '../../api/client.ts'
import { isLimitedWebUser } from '../../store/start.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { ScrollingText } from '../widgets/ScrollingText.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import './knowledge.css'

const SHOWN = 3

const keyOf = ({ libraryId, file, startLine }: LibrarySource) => `${libraryId}:${file}:${startLine}`

interface ShownPassage extends LibraryPassage {
  /** The file has left the library: the passage is the text that the answer was given. */
  isOld?: boolean
}

async function passageOf(source: LibrarySource): Promise<ShownPassage> {
  const { libraryId, file, startLine, endLine } = source
  const query = new URLSearchParams({ file, start: `${startLine}`, end: `${endLine}` })
  try {
    return await api<LibraryPassage>(`/api/libraries/${libraryId}/passage?${query}`)
  } catch (error) {
    if (error instanceof StatusError && error.status === 404) return { ...source, isOld: true }
    throw error
  }
}

/** The passages that an answer was given; one at a time opens. */
export function LibrarySources({ sources }: { sources: LibrarySource[] }) {
  const [showsAll, showAll] = useState(false)
  const [open, setOpen] = useState<{ key: string; passage: ShownPassage } | null>(null)
  const presses = useRef(0)

  async function press(source: LibrarySource): Promise<void> {
    const turn = ++presses.current
    const key = keyOf(source)
    if (key === open?.key) return setOpen(null)
    const passage = await passageOf(source)
    if (turn === presses.current) setOpen({ key, passage })
  }

  return (
    <div className="stack knowledge-sources">
      <div className="actions gap-1.5 note">
        Sources
        {(showsAll ? sources : sources.slice(0, SHOWN)).map((source) => (
          <button
            key={keyOf(source)}
            type="button"
            className="chip"
            dir="ltr"
            title={source.libraryName}
            aria-label={`Source ${source.rel || source.file} lines ${source.startLine} to ${source.endLine}`}
            aria-pressed={keyOf(source) === open?.key}
            onClick={() => toastFailure(press(source))}
          >
            {placeOf(source)}
          </button>
        ))}
        {sources.length > SHOWN && (
          <button type="button" className="link" onClick={() => showAll(!showsAll)}>
            {showsAll ? 'Show fewer sources' : `Show all sources (${sources.length})`}
          </button>
        )}
      </div>
      {open && <Passage key={open.key} passage={open.passage} />}
    </div>
  )
}

function Passage({ passage }: { passage: ShownPassage }) {
  const isHere = useAppStore((state) => !isLimitedWebUser(state.web))
  const open = () => post('/api/open', { path: passage.file })
  return (
    <figure className="knowledge-passage">
      <figcaption>
        <span>
          <bdi title={isHere ? passage.file : undefined}>{placeOf(passage)}</bdi>
          {passage.isOld && ' · no longer in the library; this is what the answer was given'}
        </span>
        {isHere && (
          <ActionButton size="sm" variant="ghost" onClick={() => toastFailure(open())}>
            Open file
          </ActionButton>
        )}
      </figcaption>
      <ScrollingText dir="auto">{passage.text}</ScrollingText>
    </figure>
  )
}
