import { type ChatEntry, SHOWN } from '../../../common/dashboard.ts'
import { countNoun } from '../../../common/text.ts'
import { dateLocale } from '../../i18n/language.ts'
import { useAppStore } from '../../store/store.ts'
import { Badge } from '../widgets/marks.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'

type Row = Pick<ChatEntry, 'id' | 'title' | 'updatedAt' | 'pinned'> & { interrupted?: boolean }

export function ContinueWidget() {
  const told = useAppStore((state) => state.dashboard?.continue)
  const known = useAppStore((state) => (told?.chats.length ? undefined : state.chats))
  const chats: Row[] = known?.filter(({ archived }) => !archived).slice(0, SHOWN) ?? told!.chats
  if (!chats.length) return <p>No chats yet. Start one below and it will show up here to resume.</p>
  return (
    <>
      {!!told?.interrupted && (
        <p className="text-warn">{countNoun(told.interrupted, 'interrupted chat')} ready to resume</p>
      )}
      <div className="dashboard-rows">
        {chats.map(({ id, title, pinned, interrupted, updatedAt }) => (
          <button
            key={id}
            type="button"
            className="row"
            aria-label={`Resume chat ${title}`}
            onClick={() => toastFailure(useAppStore.getState().openChat(id))}
          >
            <span dir="auto">{title}</span>
            {pinned && <small>Pinned</small>}
            {interrupted && <Badge tone="warn">Interrupted</Badge>}
            {!!updatedAt && (
              <small className="dashboard-date">{new Date(updatedAt).toLocaleDateString(dateLocale())}</small>
            )}
          </button>
        ))}
      </div>
    </>
  )
}
