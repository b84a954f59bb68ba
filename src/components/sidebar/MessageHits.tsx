import type { ChatMeta } from '../../../common/chats/chats.ts'
import { plainPieces } from '../../../common/markdown.ts'
import type { SearchAnswer, SearchResult } from '../../../common/search.ts'
import { api } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { useAnswer } from '../widgets/answers.ts'
import { toastFailure } from '../widgets/toast-failure.ts'
import { leaveDrawer } from './drawer.ts'
import { type Choice, chosenChats } from './lists.ts'
import { useToldCount } from './told-count.ts'

/** The shortest text that is searched for, as in "Search everything". */
const SHORTEST = 3
const ASKED = '50'
const SHOWN = 10
/** Characters before the hit, which has two short lines. */
const LEAD = 20
const SEARCHING = <p className="empty">Searching messages…</p>

interface MessageHitsProps {
  choice: Choice
  /** The chats that their titles have brought up already. */
  listed: ChatMeta[]
}

/** Chats whose messages hold what is searched for, each with its best place. */
export function MessageHits({ choice, listed }: MessageHitsProps) {
  const { text } = choice.filter
  const chats = useAppStore((state) => state.chats)
  const folders = useAppStore((state) => state.folders)
  const found = useAnswer(text.length < SHORTEST ? '' : text, (q, signal) => {
    const query = new URLSearchParams({ q, type: 'chat', limit: ASKED })
    return api<SearchAnswer>(`/api/search?${query}`, { signal }).then(
      (answer) => ({ ...answer, q }),
      () => 'failed' as const,
    )
  })
  const isShort = text.length < SHORTEST
  const { results = [], isNear, q } = found && found !== 'failed' ? found : {}
  const others = chosenChats(chats, { ...choice, filter: { ...choice.filter, text: '' } }, folders)
  const open = new Set(others.map(({ id }) => id))
  for (const { id } of listed) open.delete(id)
  // A chat with several hits is listed once. Beside titles that fit, what only comes near is noise.
  const isNoise = isNear && listed.length
  const shown = isNoise ? [] : results.filter(({ chatId }) => open.delete(chatId!)).slice(0, SHOWN)
  const isOver = isShort || found === 'failed' || q === text
  useToldCount(text, isOver ? listed.length + shown.length : undefined)
  if (isShort) return null
  if (found === 'failed') return <p className="empty">The messages could not be searched.</p>
  if (!shown.length) {
    if (!isOver) return SEARCHING
    // Without a line here, a list that is scrolled to its end would move under the pointer.
    return <p className="empty">{listed.length ? 'No other chats match.' : 'No messages match.'}</p>
  }

  function show({ chatId, messageId }: SearchResult): void {
    leaveDrawer()
    void toastFailure(useAppStore.getState().openMessage(chatId!, messageId!, text))
  }
  return (
    <section>
      <h2>{isNear ? 'Nearest messages' : 'In messages'}</h2>
      {shown.map((hit) => (
        <button
          key={hit.id}
          type="button"
          className="row sidebar-hit"
          aria-label={`Open message in ${hit.title}`}
          onClick={() => show(hit)}
        >
          <span dir="auto">
            <bdi>{hit.title}</bdi>
            <small className="line-clamp-2 whitespace-normal wrap-anywhere">
              {aroundHit(hit.snippet, text)}
            </small>
          </span>
        </button>
      ))}
    </section>
  )
}

function aroundHit(snippet: string, text: string) {
  const [before, hit, ...after] = plainPieces(snippet, text.split(' '))
  if (!hit) return before
  return (
    <>
      {before.length > LEAD ? `…${before.slice(-LEAD)}` : before}
      <mark>{hit}</mark>
      {after.join('')}
    </>
  )
}
