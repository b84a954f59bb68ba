import { flushSync } from 'react-dom'
import { useAppStore } from '../../../store/store.ts'
import { IS_NARROW } from '../../widgets/hooks.ts'

/** Moves the focus to the element with that id, and closes what lies over it; false when it is not on the screen. */
export function focusElement(id: string): boolean {
  const element = document.getElementById(id)
  const others = matchMedia(IS_NARROW).matches && { sidebar: false, right: null }
  const uncover = () => useAppStore.getState().setUi({ canvas: false, ...others })
  if (element?.closest('main[inert]')) flushSync(uncover)
  element?.focus()
  return !!element
}
