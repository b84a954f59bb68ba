import { MESSAGE_BOX, paneMessageBox } from '../../constants.ts'
import { useAppStore } from '../../store/store.ts'

/** Menus and dialogs give the focus back when they close; this comes after them. */
const AFTER_CLOSING = 50

/** Moves the focus into the message box of a pane, by default of the focused one. */
export function focusMessageBox(pane = useAppStore.getState().split.focused): void {
  setTimeout(() => (find(paneMessageBox(pane)) ?? find(MESSAGE_BOX))?.focus(), AFTER_CLOSING)
}

const find = (label: string) => document.querySelector<HTMLElement>(`textarea[aria-label="${label}"]`)
