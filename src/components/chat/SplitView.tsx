import { type DragEvent, Fragment, useState } from 'react'
import { useAppStore } from '../../store/store.ts'
import { useIsMobile } from '../widgets/hooks.ts'
import { telling } from '../widgets/telling.ts'
import { ChatView } from './ChatView.tsx'
import { Divider } from './Divider.tsx'

const CHAT_ID = 'text/chat-id'

/** Two chats side by side; in a narrow window one at a time, under tabs. */
export function SplitView() {
  const { chatIds, ratio, focused } = useAppStore((state) => state.split)
  const [expanded, setExpanded] = useState<number | null>(null)
  const isNarrow = useIsMobile()
  const { setFocusedPane, swapPanes, closePane, openInPane } = useAppStore.getState()

  const shownAlone = expanded ?? (isNarrow ? focused : null)
  const drop = (event: DragEvent, pane: number) => {
    const id = event.dataTransfer.getData(CHAT_ID) || event.dataTransfer.getData('text/plain')
    // Any other text or file is meant for the message box, or for the window.
    if (event.defaultPrevented || !useAppStore.getState().chats.some((chat) => chat.id === id)) return
    event.preventDefault()
    if (chatIds.includes(id)) setFocusedPane(pane)
    else void telling(openInPane(id, pane))
  }

  return (
    <section className="split" aria-label="Split view">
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
                setExpanded(null)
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
            className="pane"
            aria-label={`Pane ${pane + 1}`}
            data-pane-index={pane}
            hidden={shownAlone !== null && pane !== shownAlone}
            style={{ flexGrow: shownAlone !== null ? 1 : pane ? 1 - ratio : ratio }}
            onClick={() => setFocusedPane(pane)}
            onDragOver={(event) => event.preventDefault()}
            onDrop={(event) => drop(event, pane)}
          >
            <ChatView
              chatId={chatId}
              paneIndex={pane}
              expanded={pane === expanded}
              onFocus={() => setFocusedPane(pane)}
              onExpand={(pane) => setExpanded(pane === expanded ? null : pane)}
              onSwap={swapPanes}
              onClose={(pane) => {
                setExpanded(null)
                closePane(pane)
              }}
            />
          </section>
        </Fragment>
      ))}
    </section>
  )
}
