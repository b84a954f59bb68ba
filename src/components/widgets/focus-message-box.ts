import { MESSAGE_BOX, paneMessageBox } from '../../constants.ts'
import { useAppStore } from '../../store/store.ts'

/** Menus and dialogs give the focus back when they close; this comes after them. */
const AFTER_CLOSING = 50

/** Moves the focus into the message box of a pane, by default of the one that is focused by then. */
export function focusMessageBox(pane?: number): void {
  setTimeout(() => {
    const box = paneMessageBox(pane ?? useAppStore.getState().split.focused)
    const target = find(box) ?? find(MESSAGE_BOX)
    target?.focus()
  }, AFTER_CLOSING)
}

const find = (label: string) => document.querySelector<HTMLElement>(`textarea[aria-label="${label}"]`)
