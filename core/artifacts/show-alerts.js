/**
 * A sandbox opens no dialogs, and a quiz would never say "Correct!". So the page shows its own, as does the
 * returned function, which resolves with the index of the chosen button. It travels as text, so it refers to nothing
 * outside itself.
 */
export function showAlerts() {
  const { setTimeout } = window
  const show = (text, names, field = '') => {
    // A dialog takes the keyboard as it opens, also from somebody who is writing outside of this page.
    const box = document.createElement(document.hasFocus() ? 'dialog' : 'div')
    const row = document.createElement('div')
    const { promise, resolve } = Promise.withResolvers()
    box.role = 'alertdialog'
    box.popover = 'manual'
    // What the page says of its own dialogs, such as to hide closed ones, is not meant for this one.
    box.style =
      'all: revert; padding: 20px; border: 1px solid; border-radius: 10px; white-space: pre-wrap; font: 16px system-ui'
    row.style = 'display: flex; gap: 8px; justify-content: end; margin-top: 16px'
    /** Where the keyboard was, and goes back to. */
    let before
    const buttons = names.map((name, index) => {
      const button = document.createElement('button')
      button.style = 'font: inherit'
      const onclick = () => {
        if (box.open) box.close()
        box.remove()
        before?.focus({ preventScroll: true })
        resolve(index)
      }
      return Object.assign(button, { type: 'button', textContent: name, onclick })
    })
    box.addEventListener('focusin', ({ relatedTarget }) => {
      if (!box.contains(relatedTarget)) before = relatedTarget ?? before
    })
    // The page may listen for keys and clicks anywhere.
    box.onclick = (event) => event.stopPropagation()
    box.onkeydown = (event) => {
      event.stopPropagation()
      const pressed = { Escape: buttons.at(-1), Enter: event.target === field && buttons[0] }[event.key]
      if (!pressed) return
      event.preventDefault()
      pressed.click()
    }
    row.append(...buttons)
    box.append(text, field, row)
    ;(document.body ?? document.documentElement).append(box)
    // Many a page says what is missing, and then puts the keyboard into that field, or closes its own dialog.
    setTimeout(() => {
      if (!box.isConnected) return
      const isModal = document.hasFocus() && (names.length > 1 || document.querySelector('dialog:modal'))
      if (isModal && box.showModal) box.showModal()
      else box.showPopover()
      if (!document.hasFocus()) return
      ;(field || buttons[0]).focus()
      // What is typed takes the place of what the page suggests.
      if (field) field.select()
    })
    return promise
  }

  /** The texts that show or wait. */
  const texts = new Set()
  let last
  /** What one piece of work tells comes one after the other; what comes later does not wait for a notice to be closed. */
  const showNext = async (text, names, field) => {
    const before = last
    texts.add(text)
    last = Promise.resolve(before).then(() => show(text, names, field))
    setTimeout(() => (last = undefined))
    const chosen = await last
    texts.delete(text)
    return chosen
  }
  window.alert = (message) => {
    const text = String(message ?? '')
    // A field that complains whenever the keyboard leaves it would do so again for this very box.
    if (!texts.has(text)) showNext(text, ['OK'])
  }
  return showNext
}
