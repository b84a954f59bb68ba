import { type DragEvent, Fragment, useState } from 'react'
import { useAppStore } from '../../store/store.ts'
import { useIsMobile } from '../widgets/hooks.ts'
import { toastFailure } from '../widgets/toast-failure.ts'
import { ChatView } from './ChatView.tsx'
import { Divider } from './Divider.tsx'
import './split.css'

const CHAT_ID = 'text/chat-id'

/** Two chats side by side; in a narrow window one at a time, under tabs. */
export function SplitView() {
  const { chatIds, ratio, focused } = useAppStore((state) => state.split)
  const [isExpanded, setExpanded] = useState(false)
  const isNarrow = useIsMobile()
  const { setFocusedPane, swapPanes, closePane, openInPane } = useAppStore.getState()

  // A pane that shows alone is the focused one, so that a chat that is opened is also seen.
  const shownAlone = isExpanded || isNarrow ? focused : null
  const drop = (event: DragEvent, pane: number) => {
    const id = event.dataTransfer.getData(CHAT_ID) || event.dataTransfer.getData('text/plain')
    // Any other text or file is meant for the message box, or for the window.
    if (event.defaultPrevented || !useAppStore.getState().chats.some((chat) => chat.id === id)) return
    event.preventDefault()
    if (chatIds.includes(id)) setFocusedPane(pane)
    else void toastFailure(openInPane(id, pane))
  }

  return (
    <section className="chat-split" aria-label="Split view">
      {isNarrow && (
        <div className="switcher" role="tablist" aria-label="Panes">
          {chatIds.map((id, pane) => (
            <button
              key={id}
              type="button"
              role="tab"
              aria-label={`Show pane ${pane + 1}`}
              aria-selected={pane === focused}
              onClick={() => {
                setExpanded(false)
                setFocusedPane(pane)
              }}
            >
              Pane {pane + 1}
            </button>
          ))}
        </div>
      )}
      {chatIds.map((chatId, pane) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a pane stays where it is when its chat changes
        <Fragment key={pane}>
          {pane > 0 && shownAlone === null && <Divider ratio={ratio} />}
          {/* biome-ignore lint/a11y/useKeyWithClickEvents: the focus does the same */}
          <section
            className="chat-pane"
            aria-label={`Pane ${pane + 1}`}
            data-pane-index={pane}
            hidden={shownAlone !== null && pane !== shownAlone}
            style={{ flexGrow: shownAlone !== null ? 1 : pane ? 1 - ratio : ratio }}
            onClick={() => setFocusedPane(pane)}
            onDragOver={(event) => event.dataTransfer.types.includes(CHAT_ID) && event.preventDefault()}
            onDrop={(event) => drop(event, pane)}
          >
            <ChatView
              chatId={chatId}
              paneIndex={pane}
              expanded={isExpanded && pane === focused}
              onFocus={() => setFocusedPane(pane)}
              onExpand={() => setExpanded(!isExpanded)}
              onSwap={swapPanes}
              onClose={(pane) => {
                setExpanded(false)
                closePane(pane)
              }}
            />
          </section>
        </Fragment>
      ))}
    </section>
  )
}
