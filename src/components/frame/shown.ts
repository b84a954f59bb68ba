import { useEffect } from 'react'
import { PANELS_FIT_WIDTH } from '../../constants.ts'
import { useAppStore } from '../../store/store.ts'
import { useIsMobile, useMedia } from '../widgets/hooks.ts'
import { canOpen } from './registry/entry.ts'
import { type Panel, panels } from './registry/panels.ts'

const useHasRoomForAll = () => useMedia(`(min-width: ${PANELS_FIT_WIDTH}px)`)

/** The panel that shows at the right. */
export function usePanel(): Panel | undefined {
  const name = useAppStore((state) => state.ui.right)
  const web = useAppStore((state) => state.web)
  const panel = name ? panels[name] : undefined
  return canOpen(panel, web) ? panel : undefined
}

/**
 * Whether the chat list shows, and what shows or hides it. Where the window is too small for both, it gives
 * way to an open panel, and comes back in its place.
 */
export function useSidebar(): [isShown: boolean, toggle: () => void] {
  const isWanted = useAppStore((state) => state.ui.sidebar)
  const hasPanel = !!usePanel()
  const isNarrow = useIsMobile()
  const hasRoom = useHasRoomForAll() || isNarrow || !hasPanel
  const isShown = isWanted && hasRoom
  const { setUi } = useAppStore.getState()
  const toggle = () => setUi(hasRoom ? { sidebar: !isWanted } : { sidebar: true, right: null })
  return [isShown, toggle]
}

/** In a narrow window the chat list is a drawer, which closes when something was chosen in it. */
export function useDrawer(): void {
  const isNarrow = useIsMobile()
  useEffect(() => {
    if (!isNarrow) return
    const { setUi } = useAppStore.getState()
    setUi({ sidebar: false })
    return useAppStore.subscribe(({ ui, chatId }, before) => {
      if (!ui.sidebar) return
      if (chatId !== before.chatId) setUi({ sidebar: false, right: null })
      else if (ui.right !== before.ui.right) setUi({ sidebar: false })
    })
  }, [isNarrow])
}
