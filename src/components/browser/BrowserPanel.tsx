import { type KeyboardEvent, useEffect } from 'react'
import { shell } from '../../api/shell.ts'
import { ELEMENT_IDS } from '../../constants.ts'
import { useAppStore } from '../../store/store.ts'
import { pressedCombo } from '../widgets/key-combos.ts'
import { toastFailure } from '../widgets/toast-failure.ts'
import { BrowserReplayTimeline } from './BrowserReplayTimeline.tsx'
import { EmbeddedPage } from './EmbeddedPage.tsx'
import { followPresses } from './keyboard.ts'
import { PagePicture } from './PagePicture.tsx'
import { StartView } from './StartView.tsx'
import { TabStrip } from './TabStrip.tsx'
import { Toolbar } from './Toolbar.tsx'
import './browser.css'

/** Where the person watches the browser that chats and agents drive, and uses it too. */
export function BrowserPanel() {
  const tab = useAppStore(({ browser }) => browser.tabs.find(({ id }) => id === browser.active))
  const isStart = useAppStore((state) => state.browserStartView)
  const shown = isStart ? undefined : tab
  useEffect(() => {
    const { refreshBrowser, noteBrowserClosed } = useAppStore.getState()
    void refreshBrowser()
    return noteBrowserClosed
  }, [])
  useEffect(followPresses, [])
  const { noteBrowserUse, commandBrowser } = useAppStore.getState()

  function press(event: KeyboardEvent): void {
    noteBrowserUse()
    if (pressedCombo(event.nativeEvent) !== 'ctrl+w') return
    // Else the whole window would go.
    event.preventDefault()
    if (shown) toastFailure(commandBrowser({ action: 'close' }))
  }

  return (
    <aside
      id={ELEMENT_IDS.browserPanel}
      className="side browser-panel"
      aria-label="DADUV Browser"
      data-drop-target="browser"
      tabIndex={-1}
      onPointerDown={noteBrowserUse}
      onKeyDown={press}
    >
      <TabStrip shownId={shown?.id} />
      <Toolbar tab={tab} />
      {shown ? (
        <>
          <BrowserReplayTimeline key={shown.id} tabId={shown.id} />
          {shell()?.setBrowserBounds ? (
            <EmbeddedPage />
          ) : (
            <PagePicture key={`page ${shown.id}`} tabId={shown.id} />
          )}
        </>
      ) : (
        <StartView />
      )}
    </aside>
  )
}
