import { TriangleAlert } from 'lucide-react'
import { useAppStore } from '../../../store/store.ts'
import { ActionButton } from '../../widgets/buttons.tsx'
import { useMisclickGuard } from '../../widgets/misclicks.ts'
import { ApprovalCard, answer } from './ApprovalCard.tsx'

/** More would hide the chat; an older question gets its card when a newer one is answered. */
const MAX_CARDS = 4

/**
 * The questions that wait for the person, above the message box. While the chat is covered only their number
 * shows, in a corner; it spreads them out when it gets the focus.
 */
export function ApprovalCards() {
  const approvals = useAppStore((state) => state.approvals)
  // In split view: not the focused pane, or the cards would jump under a press that moves the focus.
  const pane = useAppStore(({ split }) => split.chatIds.indexOf(approvals.at(-1)?.chatId ?? ''))
  const onClickCapture = useMisclickGuard(approvals.map(({ id }) => id).join())
  if (!approvals.length) return null
  const simple = approvals.filter(({ labels }) => !labels)
  return (
    <section
      ref={reserveSpace}
      className="frame-approvals frame-above-message-box"
      aria-label="Approvals"
      data-pane={Math.max(0, pane)}
      onClickCapture={onClickCapture}
    >
      <ActionButton size="sm" icon={TriangleAlert} className="frame-peek" data-tone="warn">
        {approvals.length} waiting for you
      </ActionButton>
      {simple.length > 1 && (
        <ActionButton size="sm" variant="ok" onClick={() => simple.map(({ id }) => answer(id, 'allow'))}>
          Approve all {simple.length}
        </ActionButton>
      )}
      {approvals.slice(-MAX_CARDS).map((request) => (
        <ApprovalCard key={request.id} request={request} />
      ))}
    </section>
  )
}

/** The messages below end above the cards. */
function reserveSpace(cards: HTMLElement | null) {
  const { style } = document.documentElement
  const observer = new ResizeObserver(([{ contentRect }]) =>
    style.setProperty('--cards-height', `${Math.round(contentRect.height)}px`),
  )
  if (cards) observer.observe(cards)
  return () => {
    observer.disconnect()
    style.removeProperty('--cards-height')
  }
}
