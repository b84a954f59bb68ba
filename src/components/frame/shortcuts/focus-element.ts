import { flushSync } from 'react-dom'
import { useAppStore } from '../../../store/store.ts'

/** Moves the focus to the element with that id, and closes what lies over it; false when it is not on the screen. */
export function focusElement(id: string): boolean {
  const element = document.getElementById(id)
  const uncover = () => useAppStore.getState().setUi({ sidebar: false, right: null, canvas: false })
  if (element?.closest('main[inert]')) flushSync(uncover)
  element?.focus()
  return !!element
}
