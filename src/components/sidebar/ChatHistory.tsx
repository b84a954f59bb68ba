import { memo, useEffect, useMemo, useRef } from 'react'
import type { ChatMeta } from '../../../common/chats/chats.ts'
import { MINUTE } from '../../../common/time.ts'
import { sidebarSections } from '../../slots/sidebar.ts'
import { useAppStore } from '../../store/store.ts'
import { moveAmongRows } from '../widgets/arrow-keys.ts'
import { formatLocalDate } from '../widgets/date-time.ts'
import { Entries } from '../widgets/Entries.tsx'
import { useNow } from '../widgets/hooks.ts'
import { bringIntoView } from '../widgets/in-view.ts'
import { ChatTree } from './ChatTree.tsx'
import { byArchiving, byDate, type Choice, chosenChats } from './lists.ts'
import { MessageHits } from './MessageHits.tsx'
import type { Selection } from './selection.ts'
import { useToldCount } from './told-count.ts'

interface ChatHistoryProps {
  choice: Choice
  selection: Selection
}

/** Everything below the controls: what features add, and the chats. */
export const ChatHistory = memo(function ChatHistory({ choice, selection }: ChatHistoryProps) {
  const chats = useAppStore((state) => state.chats)
  const folders = useAppStore((state) => state.folders)
  const chosen = useMemo(() => chosenChats(chats, choice, folders), [chats, choice, folders])
  const isArchive = choice.archive === 'archived'
  useToldCount(isArchive ? choice.filter.text : '', chosen.length)
  const list = useRef<HTMLDivElement>(null)
  const first = useRef(choice)
  // What is found, or to be ticked, would otherwise stand out of sight, below the sections.
  useEffect(() => {
    if (choice !== first.current) list.current?.scrollIntoView()
  }, [choice])
  useEffect(() => {
    if (selection.isOn) list.current?.scrollIntoView()
  }, [selection.isOn])
  const startedId = useAppStore((state) => state.startedChatId)
  useEffect(() => {
    if (startedId) bringIntoView(list.current?.querySelector('[aria-current]'))
  }, [startedId])
  return (
    <nav
      className="sidebar-history"
      aria-label="Chat history"
      data-drop-target="sidebar"
      onKeyDown={moveAmongRows}
    >
      <Entries of={sidebarSections} selection={selection} />
      <div ref={list} className="sidebar-chats">
        {isArchive ? (
          <Archive chats={chosen} selection={selection} />
        ) : (
          <>
            <Pinned chats={chosen} selection={selection} />
            {!chosen.length && (
              <p className="empty">
                {chats.length
                  ? `No ${choice.filter.text ? 'titles' : 'chats'} match.`
                  : 'Your chats are saved here.'}
              </p>
            )}
            <Dated chats={chosen} selection={selection} />
            {choice.filter.text && <MessageHits choice={choice} listed={chosen} />}
          </>
        )}
      </div>
    </nav>
  )
})

interface GroupProps {
  chats: ChatMeta[]
  selection: Selection
}

function Pinned({ chats, selection }: GroupProps) {
  const pinned = useMemo(() => chats.filter((chat) => chat.pinned), [chats])
  if (!pinned.length) return null
  return (
    <section className="sidebar-pinned" data-drop-target="pinned">
      <h2>Pinned</h2>
      <ChatTree chats={pinned} selection={selection} />
    </section>
  )
}

function Dated({ chats, selection }: GroupProps) {
  // At midnight today's chats become yesterday's.
  const today = new Date(useNow(true, MINUTE)).setHours(0, 0, 0, 0)
  const groups = useMemo(
    () => [
      ...byDate(
        chats.filter((chat) => !chat.pinned),
        today,
      ),
    ],
    [chats, today],
  )
  return groups.map(([name, chats]) => (
    <section key={name}>
      <h2>{name}</h2>
      <ChatTree chats={chats} selection={selection} />
    </section>
  ))
}

function Archive({ chats, selection }: GroupProps) {
  const archived = useMemo(() => byArchiving(chats), [chats])
  return (
    <section className="sidebar-archive">
      <h2>Archive</h2>
      {archived.length ? (
        <ChatTree chats={archived} selection={selection} after={archivedOn} />
      ) : (
        <p className="empty">No archived chats</p>
      )}
    </section>
  )
}

const archivedOn = ({ archivedAt }: ChatMeta) => (
  <small className="sidebar-archived-on">Archived {formatLocalDate(archivedAt ?? undefined)}</small>
)
