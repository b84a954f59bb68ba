/**
 * A sandbox opens no dialogs: a quiz would never say "Correct!", and a button that asks first would be dead. It travels
 * as text, so it refers to nothing outside itself.
 *
 * Nor can a script be held until somebody answers. So a question ends the work that asks it, and takes back what that has
 * done; once it is answered, the work is done again: the same press, or the same call of a timer. A question that nobody
 * saw is never answered with yes. What `note` notes of the page can be taken back (see `followChanges`).
 */
export function showAlerts(note) {
  const show = (text, choices, isQuestion, field = '') => {
    // A dialog takes the keyboard as it opens, also from somebody who is writing outside of this page.
    const box = document.createElement(document.hasFocus() ? 'dialog' : 'div')
    const row = document.createElement('div')
    box.role = 'alertdialog'
    box.popover = 'manual'
    // What the page says of its own dialogs, such as to hide closed ones, is not meant for this one.
    box.style =
      'all: revert; padding: 20px; border: 1px solid; border-radius: 10px; white-space: pre-wrap; font: 16px system-ui'
    row.style = 'display: flex; gap: 8px; justify-content: end; margin-top: 16px'
    const buttons = Object.entries(choices).map(([name, choose]) => {
      const button = document.createElement('button')
      button.style = 'font: inherit'
      const onclick = () => {
        if (box.open) box.close()
        box.remove()
        before?.focus({ preventScroll: true })
        choose()
      }
      return Object.assign(button, { type: 'button', textContent: name, onclick })
    })
    /** Where the keyboard was, and goes back to. */
    let before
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
      const isModal = document.hasFocus() && (isQuestion || document.querySelector('dialog:modal'))
      if (isModal && box.showModal) box.showModal()
      else box.showPopover()
      if (!document.hasFocus()) return
      ;(field || buttons[0]).focus()
      // What is typed takes the place of what the page suggests.
      if (field) field.select()
    })
    return box
  }
  const tell = (text) => show(text, { OK() {} })
  window.alert = (message) => {
    if (isEnding) return
    const text = String(message ?? '')
    // A field that complains whenever the keyboard leaves it would do so again for this very box.
    const stands = ({ firstChild }) => firstChild.data === text
    if (![...document.querySelectorAll('[role=alertdialog]')].some(stands)) tell(text)
  }

  const WAITS = new Error('This waits for an answer.')
  const { setTimeout } = window
  /** Many a page catches what ends its work, and would tell that the file is no good. */
  let isEnding = false
  const end = () => {
    isEnding = true
    setTimeout(() => (isEnding = false))
    throw WAITS
  }
  /** What the work that is done again was answered, by the questions, and which of them it has asked by now. */
  let answers = new Map()
  const asked = new Set()
  /** A page that draws itself anew takes it away. */
  let openBox
  /** Does the work of a timer again while that is under way. */
  let timed
  /** How the page was before the work that is under way: an event's, or a timer's. */
  let noted = {}
  /** The last press or choice: what goes on after an "await" has begun with it, unless that was long ago. */
  let begun = { at: 0 }
  /** Milliseconds, for work that goes on after an "await". */
  const LONG = 5000

  const causeOf = (event) => {
    if (event) return event.target === window || event.target === document ? undefined : event
    if (!timed && Date.now() - begun.at < LONG) return begun.event
  }

  /** Where nobody can be asked, it gives `no`. */
  const answerTo = (question, no, field) => {
    const text = String(question ?? '')
    const { event } = window
    const cause = causeOf(event)
    // After an "await" the person may have written on.
    if (!event) written.delete(cause)
    const again = cause ? () => repeat(cause) : timed
    const isRepeated = asked.has(text)
    if (!isRepeated && answers.has(text)) {
      asked.add(text)
      return answers.get(text)
    }
    if (isRepeated || !again) {
      asked.add(text)
      forgetSoon(cause)
      tellLost(text)
      // The same words may ask about something else by now, or for ever, until the answer is another one.
      if (isRepeated) end()
      return no
    }
    event?.preventDefault()
    event?.stopImmediatePropagation()
    if (event?.dataTransfer) keepDropped(event)
    const isAtOnce = !!(event || timed)
    if (noted.work === (event ?? timed)) noted.takeBack?.()
    if (!openBox?.isConnected) openBox = ask(text, { again, isAtOnce, cause, no, field })
    end()
  }
  const tellLost = (text) => tell(`${text}\n\n(This page could not wait for an answer, and got none.)`)
  /** Else it is empty once the drop is over, and the work that is done again would take another thing for it. */
  const keepDropped = (event) => {
    const { types, files } = event.dataTransfer
    const value = new DataTransfer()
    for (const type of types) if (type !== 'Files') value.setData(type, event.dataTransfer.getData(type))
    for (const file of files) value.items.add(file)
    Object.defineProperty(event, 'dataTransfer', { value })
  }
  const forget = () => {
    answers = new Map()
    asked.clear()
  }
  let forgetting = 0
  /** What the work does after an "await" still has the answers. */
  const forgetSoon = (cause) => {
    clearTimeout(forgetting)
    forgetting = setTimeout(forget, cause ? LONG : 0)
  }
  window.confirm = (question) => answerTo(question, false)
  window.prompt = (question, value = '') => {
    const field = document.createElement('input')
    field.style = 'display: block; box-sizing: border-box; width: 100%; margin-top: 16px; font: inherit'
    return answerTo(question, null, Object.assign(field, { value, ariaLabel: question }))
  }
  const ask = (text, { again, isAtOnce, cause, no, field }) => {
    const before = answers
    const begin = (isYes) => () => {
      answers = new Map([...before, [text, isYes ? (field?.value ?? true) : no]])
      asked.clear()
      again()
      // The move that has won a game is none any more when it is done again.
      if (isYes && isAtOnce) setTimeout(() => asked.has(text) || tellLost(text))
      dragEnd?.target.dispatchEvent(new DragEvent('dragend', dragEnd))
      dragEnd = undefined
      forgetSoon(cause)
    }
    return show(text, { OK: begin(true), Cancel: begin(false) }, true, field)
  }
  const remember = (event) => {
    begun = { event, at: Date.now() }
  }
  for (const type of ['pointerdown', 'keydown', 'click', 'change']) {
    const see = (event) => {
      if (isRepeating || !event.isTrusted || event.target.closest?.('[role=alertdialog]')) return
      // What was answered before is no answer to a new press.
      forget()
      if (type === 'click' || type === 'change') remember(event)
    }
    addEventListener(type, see, true)
  }
  /** What stood in the fields as an event came: many a page empties one and then asks about it. */
  const written = new WeakMap()
  const noteAll = (event) => {
    noted = { work: event, takeBack: note?.(event.isTrusted) }
    const fields = document.querySelectorAll('input:not([type=file]), textarea, select')
    written.set(
      event,
      Array.from(fields, (field) => [field, field.value]),
    )
  }
  const pointer = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'dblclick', 'drop']
  for (const type of [...pointer, 'keydown', 'keyup', 'input', 'change', 'submit'])
    addEventListener(type, noteAll, true)
  /** Many a page forgets then what was dragged, which a question about the drop would have delayed. */
  let dragEnd
  const delay = (event) => {
    if (!event.isTrusted || !openBox?.isConnected) return
    event.stopImmediatePropagation()
    dragEnd = event
  }
  addEventListener('dragend', delay, true)
  /** A box that is ticked again tells of its change as if somebody had pressed it. */
  let isRepeating = false
  const repeat = (event) => {
    const { target, type } = event
    remember(event)
    for (const [field, value] of written.get(event) ?? []) if (field.value !== value) field.value = value
    isRepeating = true
    const goesOn = target.dispatchEvent(new event.constructor(type, event))
    isRepeating = false
    if (goesOn && type === 'submit') HTMLFormElement.prototype.submit.call(target)
  }
  for (const name of ['setTimeout', 'setInterval', 'requestAnimationFrame']) {
    const begin = window[name]
    window[name] = (work, ...more) => {
      const run = (...values) => {
        timed = () => run(...values)
        noted = { work: timed, takeBack: note?.(true) }
        try {
          work(...values)
        } finally {
          timed = undefined
        }
      }
      return begin(typeof work === 'function' ? run : work, ...more)
    }
  }
  const hide = (event) => {
    if ((event.error ?? event.reason) !== WAITS) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  for (const name of ['error', 'unhandledrejection']) addEventListener(name, hide)
}
