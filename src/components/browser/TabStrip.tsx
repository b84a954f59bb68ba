import { Bot, Globe, House, Plus, X } from 'lucide-react'
import { BLANK_PAGE, ME, type TabState } from '../../../common/browser.ts'
import { factsLine } from '../../../common/text.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton, IconButton } from '../widgets/buttons.tsx'
import { useInViewWhen } from '../widgets/in-view.ts'
import { Spinner } from '../widgets/marks.tsx'
import { ClosePanel } from '../widgets/SidePanel.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import { focusAddressBar } from './Toolbar.tsx'

export function TabStrip({ shownId }: { shownId?: string }) {
  const tabs = useAppStore((state) => state.browser.tabs)
  const { commandBrowser } = useAppStore.getState()
  return (
    <header>
      <ActionButton
        size="sm"
        variant="ghost"
        icon={House}
        aria-label="Show browser start view"
        aria-current={!shownId || undefined}
        onClick={() => useAppStore.setState({ browserStartView: true })}
      >
        Start
      </ActionButton>
      <div className="browser-tabs">
        {tabs.map((tab) => (
          <Tab key={tab.id} tab={tab} isShown={tab.id === shownId} />
        ))}
      </div>
      <IconButton
        icon={Plus}
        label="New browser tab"
        onClick={() => toastFailure(commandBrowser({ action: 'new' }).then(focusAddressBar))}
      />
      <ClosePanel />
    </header>
  )
}

function Tab({ tab, isShown }: { tab: TabState; isShown: boolean }) {
  const { id: tabId, identity, owner, title, url, loading } = tab
  const { commandBrowser } = useAppStore.getState()
  const row = useInViewWhen<HTMLDivElement>(isShown)
  const name = title || (url !== BLANK_PAGE && url) || 'New tab'
  // The line is short, so it begins with what tells one tab from another.
  const whose = factsLine(owner, identity.id === ME.id ? 'This PC' : identity.name)
  return (
    <div ref={row} className="row" aria-current={isShown || undefined}>
      {loading ? <Spinner size={17} /> : owner ? <Bot /> : <Globe />}
      <button
        type="button"
        aria-label={`Browser tab ${identity.name} ${name}`}
        title={factsLine(owner, identity.name, name)}
        onClick={() => toastFailure(commandBrowser({ action: 'switch', tabId }))}
      >
        <small>{whose}</small> {name}
      </button>
      <IconButton
        icon={X}
        size={16}
        label="Close tab"
        onClick={() => toastFailure(commandBrowser({ action: 'close', tabId }))}
      />
    </div>
  )
}
