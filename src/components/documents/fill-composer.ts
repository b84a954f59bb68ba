import { MESSAGE_BOX, paneMessageBox } from '../../constants.ts'
import { useAppStore } from '../../store/store.ts'

/** Types a text into the message box of the pane in which `from` stands, if that has one. */
export function fillComposer(text: string, from: Element): void {
  const pane = from.closest<HTMLElement>('[data-pane-index]')?.dataset.paneIndex
  const name = pane === undefined ? MESSAGE_BOX : paneMessageBox(Number(pane))
  const box = document.querySelector<HTMLTextAreaElement>(`textarea[aria-label="${name}"]`)
  if (!box || box.readOnly) return
  box.focus()
  // The one way to insert that the box hears as typing, and that Ctrl+Z takes back.
  document.execCommand('insertText', false, text)
  useAppStore.getState().toast('Composer filled. Describe the change and press Send.', 'info')
}
