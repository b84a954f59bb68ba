import { ArrowLeft, ArrowRight, Bot, RotateCw } from 'lucide-react'
import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { BLANK_PAGE, type TabState } from '../../../common/browser.ts'
import { shell } from '../../api/shell.ts'
import { useAppStore } from '../../store/store.ts'
import { IconButton } from '../widgets/buttons.tsx'
import { textInput } from '../widgets/fields.tsx'
import { Badge } from '../widgets/marks.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import { enterPage } from './keyboard.ts'

export const ADDRESS_HINT = 'Type an address or search, then press Enter'

const ADDRESS_BAR = 'browser-address'
export function focusAddressBar(): void {
  shell()?.setBrowserKeyboard?.(false)
  document.getElementById(ADDRESS_BAR)?.focus()
}

export function Toolbar({ tab }: { tab?: TabState }) {
  const driver = useAppStore((state) => state.browser.driver)
  const go = (action: 'back' | 'forward' | 'reload') => () =>
    toastFailure(useAppStore.getState().commandBrowser({ action }))
  const emptyTab = tab?.url === BLANK_PAGE && !tab.loading && !tab.owner && !tab.isPopup && tab.id
  useEffect(() => {
    // An empty tab waits for an address; whoever is typing somewhere else is left alone.
    if (emptyTab && document.activeElement?.matches('body, .browser-page')) focusAddressBar()
  }, [emptyTab])
  return (
    <div className="browser-bar" data-steps>
      <IconButton
        icon={ArrowLeft}
        className="flip"
        label="Browser back"
        disabled={!tab?.canBack}
        onClick={go('back')}
      />
      <IconButton
        icon={ArrowRight}
        className="flip"
        label="Browser forward"
        disabled={!tab?.canForward}
        onClick={go('forward')}
      />
      <IconButton icon={RotateCw} label="Reload page" disabled={!tab} onClick={go('reload')} />
      <AddressBar tabId={tab?.id} address={!tab || tab.url === BLANK_PAGE ? '' : tab.url} />
      {driver && (
        <Badge tone="accent">
          <Bot /> <span>{driver}</span>
        </Badge>
      )}
    </div>
  )
}

function AddressBar({ tabId, address }: { tabId?: string; address: string }) {
  const field = useRef<HTMLInputElement>(null)
  /** What the person types as an address, or has selected of this tab; the field does not follow the tab meanwhile. */
  const [held, setHeld] = useState<{ text: string; selectedOf?: string }>()
  const isHeld = held && (!held.selectedOf || held.selectedOf === tabId)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another address is typed over like the one before
  useEffect(() => {
    if (document.activeElement === field.current && !isHeld) field.current!.select()
  }, [tabId, address])

  function press({ key, nativeEvent, currentTarget: { value } }: KeyboardEvent<HTMLInputElement>) {
    if (key === 'Escape') setHeld(undefined)
    if (key !== 'Enter' || nativeEvent.isComposing || !value.trim()) return
    useAppStore.getState().navigateBrowser(value)
    enterPage()
    setHeld(undefined)
  }

  return (
    <input
      ref={field}
      id={ADDRESS_BAR}
      {...textInput(isHeld ? held.text : address, (typed) => setHeld({ text: typed }))}
      aria-label="Address bar"
      placeholder={ADDRESS_HINT}
      dir="ltr"
      spellCheck={false}
      autoComplete="off"
      onFocus={({ target, relatedTarget }) => {
        // An empty field still takes the address that the tab gets, and so does one that "Back" has left the keyboard.
        const isSelected = target.value && !relatedTarget?.closest('.browser-bar')
        setHeld(isSelected ? { text: target.value, selectedOf: tabId } : undefined)
        target.select()
      }}
      onBlur={() => setHeld(undefined)}
      onKeyDown={press}
    />
  )
}
