import { CalendarClock, GitPullRequest, Images, type LucideIcon, Search, Users } from 'lucide-react'
import { dialogs } from '../../slots/dialogs.ts'
import { canOpen, type Openable } from '../../slots/openable.ts'
import { panels } from '../../slots/panels.ts'
import { useAppStore } from '../../store/store.ts'

interface Link {
  icon: LucideIcon
  word: string
  label: string
  entry(): Openable | undefined
  open(): void
}

const opensPanel = (name: string): Pick<Link, 'entry' | 'open'> => ({
  entry: () => panels[name],
  open: () => useAppStore.getState().setUi({ right: name }),
})

const LINKS: Link[] = [
  { icon: Images, word: 'Gallery', label: 'Open Gallery', ...opensPanel('gallery') },
  {
    icon: Search,
    word: 'Search everything',
    label: 'Search everything',
    entry: () => dialogs.search,
    open: () => useAppStore.getState().setUi({ searchOpen: true }),
  },
  { icon: GitPullRequest, word: 'Pull requests', label: 'Open pull requests', ...opensPanel('github') },
  { icon: CalendarClock, word: 'Schedule', label: 'Open schedule', ...opensPanel('schedule') },
  { icon: Users, word: 'People', label: 'Open People panel', ...opensPanel('people') },
]

/** The ways to what stands beside the chats. */
export function PlaceLinks() {
  const web = useAppStore((state) => state.web)
  const shown = LINKS.filter(({ entry }) => canOpen(entry(), web))
  if (!shown.length) return null
  return (
    <div className="sidebar-places">
      {shown.map(({ icon: Icon, word, label, open }) => (
        <button key={word} type="button" className="row" aria-label={label} title={word} onClick={open}>
          <Icon />
          <span>{word}</span>
        </button>
      ))}
    </div>
  )
}
