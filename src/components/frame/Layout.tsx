import { type CSSProperties, useEffect } from 'react'
import { dialogs } from '../../slots/dialogs.ts'
import { overlays, places } from '../../slots/window.ts'
import { isSplitShown } from '../../store/shown-chats.ts'
import { useAppStore } from '../../store/store.ts'
import { Entries } from '../widgets/Entries.tsx'
import { Guard, GuardedPlace } from '../widgets/Guard.tsx'
import { IS_NARROW } from '../widgets/hooks.ts'
import { useEscape } from '../widgets/layers.ts'
import { keepForScreenReaders } from '../widgets/screen-readers.ts'
import { isTypingTarget, sinceKey } from '../widgets/typing.ts'
import { useKeptFocus } from './kept-focus.ts'
import { LiveRegion } from './LiveRegion.tsx'
import { OpenDialog } from './OpenDialog.tsx'
import {
  focusPanel,
  toggleSidebar,
  useAgentsGivingWay,
  useDrawer,
  useIsChatCovered,
  useIsDrawerOpen,
  useIsSidebarShown,
  useIsUnderPanel,
  usePanel,
} from './side-columns.ts'
import { TopBar } from './TopBar.tsx'
import './frame.css'
import './overlays.css'

/** The width of a panel that names none, in pixels. */
const PANEL_WIDTH = 420

/** The whole window once the state has loaded: the desk with the sheet in its middle, and what lies above. */
export function Layout() {
  useDrawer()
  useAgentsGivingWay()
  useKeptFocus()
  return (
    <>
      <div id="window" className="frame-window">
        <GuardedPlace view={places.first} />
        <TopBar />
        <div className="frame-desk">
          <Sidebar />
          <Main />
          <Canvas />
          <RightPanel />
        </div>
        <GuardedPlace view={places.statusBar} />
      </div>
      {Object.keys(dialogs).map((name) => (
        <OpenDialog key={name} name={name} />
      ))}
      <div className="overlays">
        <Entries of={overlays} />
      </div>
      <LiveRegion />
    </>
  )
}

function Sidebar() {
  const isShown = useIsSidebarShown()
  const isDrawer = useIsDrawerOpen()
  const close = () => toggleSidebar(useAppStore.getState())
  useEscape(isDrawer, close)
  if (!isShown) return null
  return (
    <>
      {isDrawer && <div className="frame-drawer-shade" aria-hidden="true" onClick={close} />}
      <GuardedPlace view={places.sidebar} />
    </>
  )
}

function Main() {
  const isSplit = useAppStore(isSplitShown)
  const { measure, isCovered } = useIsChatCovered()
  return (
    <main ref={measure} className="frame-sheet" aria-label="Chat" inert={isCovered}>
      <GuardedPlace key={isSplit ? 'split' : 'chat'} view={isSplit ? places.split : places.chat} />
    </main>
  )
}

function Canvas() {
  const chatId = useAppStore((state) => state.chatId)
  const isOpen = useAppStore((state) => state.ui.canvas)
  const isCovered = useIsUnderPanel()
  const show = (canvas: boolean) => useAppStore.getState().setUi({ canvas })
  const Board = places.canvas
  if (!chatId || !Board) return null
  if (isOpen)
    return (
      <Guard retryOn={chatId}>
        <Board chatId={chatId} onClose={() => show(false)} />
      </Guard>
    )
  return (
    <button
      type="button"
      className="frame-canvas-tab"
      aria-label="Open canvas board"
      inert={isCovered}
      onClick={() => show(true)}
    >
      <span>Canvas board</span>
    </button>
  )
}

const closeHeard = (frame: HTMLElement | null) => () => keepForScreenReaders(frame!)

function RightPanel() {
  const panel = usePanel()
  const name = useAppStore((state) => state.ui.right)
  const calls = useAppStore((state) => state.ui.panelCalls)
  // Whoever opened it with a key goes on in it: by Tab alone, the whole chat list would lie between. So does everybody
  // where it lies over the chat.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each call for a panel
  useEffect(() => {
    const focused = document.activeElement
    const isAtWork = isTypingTarget(focused) || focused?.closest('.frame-panel > *')
    const takesFocus = sinceKey() !== undefined || matchMedia(IS_NARROW).matches
    if (takesFocus && !isAtWork) focusPanel()
  }, [calls])
  if (!panel) return null
  return (
    <div
      ref={closeHeard}
      tabIndex={-1}
      className="frame-panel"
      style={{ '--panel-width': `${panel.width ?? PANEL_WIDTH}px` } as CSSProperties}
    >
      <GuardedPlace key={name} view={panel.view} />
    </div>
  )
}
