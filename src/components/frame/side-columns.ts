import { useCallback, useEffect, useState } from 'react'
import { ELEMENT_IDS, NARROW_WIDTH, PANELS_FIT_WIDTH } from '../../constants.ts'
import { canOpen } from '../../slots/openable.ts'
import { type Panel, panels } from '../../slots/panels.ts'
import type { AppState } from '../../store/state.ts'
import { useAppStore } from '../../store/store.ts'
import { IS_NARROW, useIsMobile, useMedia } from '../widgets/hooks.ts'
import { focusElement } from './shortcuts/focus-element.ts'

/** The panel that shows at the right. */
export function shownPanel({ ui, web }: AppState): Panel | undefined {
  const panel = ui.right ? panels[ui.right] : undefined
  return canOpen(panel, web) ? panel : undefined
}

export const usePanel = () => useAppStore(shownPanel)

/** Between these widths the window is too small for the chat list and the panel. */
const crowdedBy = (panel?: Panel) =>
  `(min-width: ${NARROW_WIDTH + 1}px) and (max-width: ${(panel?.fitsFrom ?? PANELS_FIT_WIDTH) - 1}px)`

/** The panel itself has a name to tell; while it still loads, the focus waits around it. */
export function focusPanel(): void {
  const frame = document.querySelector<HTMLElement>('.frame-panel')
  const view = frame?.querySelector<HTMLElement>(':scope > [tabindex]') ?? frame
  view?.focus()
  if (!frame || view !== frame) return
  const loading = new MutationObserver(() => {
    loading.disconnect()
    if (document.activeElement === frame) focusPanel()
  })
  loading.observe(frame, { childList: true })
}

/** Whether the chat list shows: where there is no room for both, it gives way to an open panel. */
export function useIsSidebarShown(): boolean {
  const isWanted = useAppStore((state) => state.ui.sidebar)
  const panel = usePanel()
  const givesWay = useMedia(crowdedBy(panel))
  return isWanted && !(givesWay && panel)
}

/** Shows or hides the chat list; the panel that it gave way to closes for it. A drawer takes the focus along. */
export function toggleSidebar(state: AppState): void {
  const panel = shownPanel(state)
  const gaveWay = !!panel && matchMedia(crowdedBy(panel)).matches
  const isShown = gaveWay || !state.ui.sidebar
  state.setUi({ sidebar: isShown, ...(gaveWay && { right: null }) })
  if (isShown && matchMedia(IS_NARROW).matches) setTimeout(() => focusElement(ELEMENT_IDS.chatList))
}

/** The chat list lies over the chat. */
export function useIsDrawerOpen(): boolean {
  const isNarrow = useIsMobile()
  return useIsSidebarShown() && isNarrow
}

/** Below this width there is no room for the board beside the chat either: it lies over the end of it. */
const IS_BOARD_OVER = '(max-width: 1679px)'
/** A chat of no more pixels is then out of sight. */
const UNDER_BOARD = 600

/** A narrow window has no room beside the chat: the chat list or a panel lies over it and over its board's button. */
export function useIsUnderPanel(): boolean {
  const isDrawer = useIsDrawerOpen()
  const isNarrow = useIsMobile()
  const isOpen = !!usePanel()
  return isDrawer || (isNarrow && isOpen)
}

/** Whether anything lies over the chat, the board included. `measure` is the chat's `ref`. */
export function useIsChatCovered() {
  const isUnderPanel = useIsUnderPanel()
  const isNarrow = useIsMobile()
  const hasBoard = useAppStore(({ ui, chatId }) => !!ui.canvas && !!chatId)
  const isBoardOver = useMedia(IS_BOARD_OVER)
  const [isSmall, setSmall] = useState(false)
  const measure = useCallback((chat: HTMLElement | null) => {
    const observer = new ResizeObserver(([{ contentRect }]) => setSmall(contentRect.width < UNDER_BOARD))
    observer.observe(chat!)
    return () => observer.disconnect()
  }, [])
  const isUnderBoard = hasBoard && isBoardOver && (isNarrow || isSmall)
  return { measure, isCovered: isUnderPanel || isUnderBoard }
}

/**
 * In a narrow window the chat list is a drawer, which closes when something was chosen in it. It is back in its
 * place when the window is wide again.
 */
export function useDrawer(): void {
  const isNarrow = useIsMobile()
  useEffect(() => {
    if (!isNarrow) return
    const { setUi } = useAppStore.getState()
    setUi({ sidebar: false })
    const stop = useAppStore.subscribe(({ ui, chatId }, before) => {
      if (!ui.sidebar) return
      if (chatId !== before.chatId) setUi({ sidebar: false, right: null })
      else if (ui.right !== before.ui.right) setUi({ sidebar: false })
    })
    return () => {
      stop()
      setUi({ sidebar: true })
    }
  }, [isNarrow])
}

/**
 * The list of agents opens unasked where there is room for it. So it leaves with that room, and does not push the
 * chat list out or cover the chat; it is back when the room is.
 */
export function useAgentsGivingWay(): void {
  const fits = useMedia(`(min-width: ${PANELS_FIT_WIDTH}px)`)
  useEffect(() => {
    const { ui, setUi } = useAppStore.getState()
    if (fits || ui.right !== 'agents' || ui.agentId || ui.newAgent) return
    setUi({ right: null })
    return () => setUi({ right: useAppStore.getState().ui.right ?? 'agents' })
  }, [fits])
}
