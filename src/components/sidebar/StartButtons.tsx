import { CalendarClock, GitPullRequest, Images, type LucideIcon, Plus, Search, Users } from 'lucide-react'
import { ELEMENT_IDS } from '../../constants.ts'
import { useUiText } from '../../i18n/language.ts'
import { useAppStore } from '../../store/store.ts'
import { dialogs } from '../frame/registry/dialogs.ts'
import { canOpen, type Openable } from '../frame/registry/entry.ts'
import { panels } from '../frame/registry/panels.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Kbd } from '../widgets/marks.tsx'
import { telling } from '../widgets/telling.ts'

export function StartButtons() {
  const t = useUiText()
  const { newChat, newPrivateChat } = useAppStore.getState()
  return (
    <div className="start">
      <ActionButton
        id={ELEMENT_IDS.newChatButton}
        variant="soft"
        icon={Plus}
        aria-label="New chat"
        title="New chat (Ctrl/Cmd+Shift+O)"
        onClick={() => telling(newChat())}
      >
        <span>{t('newChat')}</span> <Kbd>Ctrl Shift O</Kbd>
      </ActionButton>
      <ActionButton aria-label="Private chat" title="Private chat" onClick={() => telling(newPrivateChat())}>
        Private
      </ActionButton>
    </div>
  )
}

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
    <div>
      {shown.map(({ icon: Icon, word, label, open }) => (
        <button key={word} type="button" className="row" aria-label={label} onClick={open}>
          <Icon />
          <span>{word}</span>
        </button>
      ))}
    </div>
  )
}
