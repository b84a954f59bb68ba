import type { MouseEvent } from 'react'
import { MESSAGE_BOX, paneMessageBox } from '../../constants.ts'
import { useAppStore } from '../../store/store.ts'

/** Menus and dialogs give the focus back when they close; this comes after them. */
const AFTER_CLOSING = 50

/** Moves the focus into the message box of a pane, by default of the one that is focused by then. */
export function focusMessageBox(pane?: number): void {
  setTimeout(() => messageBox(pane)?.focus(), AFTER_CLOSING)
}

/** The same for a focus that was lost, unless a view that has just opened takes it. */
export function catchLostFocus(): void {
  setTimeout(() => document.activeElement === document.body && messageBox()?.focus(), AFTER_CLOSING)
}

/**
 * For buttons that only show something: whoever presses one with the mouse writes on where they were, and no blank
 * presses it again. A finger takes the focus along, and so the keyboard off the screen.
 */
export function writeOn(event: MouseEvent): void {
  if (!matchMedia('(pointer: coarse)').matches) event.preventDefault()
}

/** Before a panel gives way: some of its fields save when they are left, and the one with the focus would take it along. */
export function leavePanel(): void {
  const place = document.querySelector<HTMLElement>('.frame-panel :focus')
  if (!place) return
  place.blur()
  // At once: the panel that comes instead would get a focus that is lost.
  messageBox()?.focus()
}

function messageBox(pane = useAppStore.getState().split.focused) {
  return find(paneMessageBox(pane)) ?? find(MESSAGE_BOX)
}

const find = (label: string) => document.querySelector<HTMLElement>(`textarea[aria-label="${label}"]`)
