import { TriangleAlert } from 'lucide-react'
import type { ApprovalRequest } from '../../../../common/approvals.ts'
import { useAppStore } from '../../../store/store.ts'
import { ActionButton } from '../../widgets/buttons.tsx'
import { useMisclickGuard } from '../../widgets/misclicks.ts'
import { ApprovalCard, answer } from './ApprovalCard.tsx'
import { Lines } from './Lines.tsx'
import { detailOf, questionOf } from './words.ts'

/** More cards would hide the chat; a newer question gets its card when an older one is answered. */
const MAX_CARDS = 4

/**
 * The questions that wait for the person, above the message box. While the chat is covered only their number
 * shows, in a corner; it spreads them out when it gets the focus.
 */
export function ApprovalCards() {
  const approvals = useAppStore((state) => state.approvals)
  // In split view the cards lie in the pane that asks, not in the focused one: a press there would make them jump.
  const pane = useAppStore(({ split }) => split.chatIds.indexOf(approvals[0]?.chatId ?? ''))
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
      {simple.length > 1 && <ApproveAll requests={simple} />}
      {approvals.slice(0, MAX_CARDS).map((request) => (
        <ApprovalCard key={request.id} request={request} />
      ))}
    </section>
  )
}

/** Allows all requests at one press, with a line for each: the cards of some are out of view, or still to come. */
function ApproveAll({ requests }: { requests: ApprovalRequest[] }) {
  return (
    <div className="frame-approve-all float">
      <ol className="note">
        {requests.map((request) => (
          // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it
          <li key={request.id} dir="auto" tabIndex={0}>
            <b>{questionOf(request)}</b> <Lines of={detailOf(request).replace(/\n\s*\n/g, '\n')} />
          </li>
        ))}
      </ol>
      <ActionButton size="sm" variant="ok" onClick={() => requests.map(({ id }) => answer(id, 'allow'))}>
        Approve all {requests.length}
      </ActionButton>
    </div>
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
