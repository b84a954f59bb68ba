import { useAppStore } from '../../store/store.ts'
import { IS_NARROW } from '../widgets/hooks.ts'

/** Closes the chat list where it lies over the chat, for a choice that changes nothing else. */
export function leaveDrawer(): void {
  if (matchMedia(IS_NARROW).matches) useAppStore.getState().setUi({ sidebar: false })
}
