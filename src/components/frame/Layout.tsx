import { type CSSProperties, useState } from 'react'
import { isSplitShown } from '../../store/shown-chats.ts'
import { useAppStore } from '../../store/store.ts'
import { useEscape } from '../widgets/layers.ts'
import { Guarded } from './Guarded.tsx'
import { useKeptFocus } from './kept-focus.ts'
import { LiveRegion } from './LiveRegion.tsx'
import { dialogs } from './registry/dialogs.ts'
import { canOpen } from './registry/entry.ts'
import { overlays, places } from './registry/window.ts'
import { toggleSidebar, useDrawer, useIsDrawerOpen, useIsSidebarShown, usePanel } from './shown.ts'
import { TopBar } from './TopBar.tsx'

/** Of a panel that names none, in pixels. */
const PANEL_WIDTH = 420

/** The whole window once the state has loaded: the desk with the sheet in its middle, and what lies above. */
export function Layout() {
  useDrawer()
  useKeptFocus()
  return (
    <>
      <div id="window" className="window">
        <Guarded view={places.first} />
        <TopBar />
        <div className="desk">
          <Sidebar />
          <Main />
          <Canvas />
          <RightPanel />
        </div>
        <Guarded view={places.statusBar} />
      </div>
      {Object.keys(dialogs).map((name) => (
        <OpenDialog key={name} name={name} />
      ))}
      <div className="overlays">
        {overlays.map((overlay) => (
          <Guarded key={overlay.displayName ?? overlay.name} view={overlay} />
        ))}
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
      {isDrawer && <div className="drawer-shade" aria-hidden="true" onClick={close} />}
      <Guarded view={places.sidebar} />
    </>
  )
}

function Main() {
  const isSplit = useAppStore(isSplitShown)
  return (
    <main className="sheet" aria-label="Chat" inert={useIsDrawerOpen()}>
      <Guarded key={isSplit ? 'split' : 'chat'} view={isSplit ? places.split : places.chat} />
    </main>
  )
}

/** The board of the open chat; it stays open across chats. */
function Canvas() {
  const chatId = useAppStore((state) => state.chatId)
  const [isOpen, setOpen] = useState(false)
  const Board = places.canvas
  if (!chatId || !Board) return null
  if (isOpen) return <Board chatId={chatId} onClose={() => setOpen(false)} />
  return (
    <button type="button" className="canvas-tab" aria-label="Open canvas board" onClick={() => setOpen(true)}>
      <span>Canvas board</span>
    </button>
  )
}

function RightPanel() {
  const panel = usePanel()
  const name = useAppStore((state) => state.ui.right)
  if (!panel) return null
  return (
    <div className="panel" style={{ '--panel-width': `${panel.width ?? PANEL_WIDTH}px` } as CSSProperties}>
      <Guarded key={name} view={panel.view} />
    </div>
  )
}

function OpenDialog({ name }: { name: string }) {
  const dialog = dialogs[name]!
  const isOpen = useAppStore(dialog.isOpen)
  const web = useAppStore((state) => state.web)
  return isOpen && canOpen(dialog, web) ? <Guarded view={dialog.view} /> : null
}
