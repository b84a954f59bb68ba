/**
 * Gives a page without dialogs `confirm.answer` and `prompt.answer`, for which its functions wait (see `awaitAnswers`),
 * and holds the page meanwhile. `show` shows a text with these buttons. It travels as text, so it refers to nothing
 * outside itself.
 */
export function askQuestions(show) {
  let questions = 0
  /** What is due once the person has answered. */
  const held = new Map()
  const { setTimeout } = window
  const TIMERS = {
    setTimeout: 'clearTimeout',
    setInterval: 'clearInterval',
    requestAnimationFrame: 'cancelAnimationFrame',
  }
  for (const [name, end] of Object.entries(TIMERS)) {
    const { [name]: begin, [end]: stop } = window
    window[name] = (work, ...more) => {
      const run = (...values) => (questions ? held.set(id, () => work(...values)) : work(...values))
      const id = begin(typeof work === 'function' ? run : work, ...more)
      return id
    }
    window[end] = (id) => {
      held.delete(id)
      stop(id)
    }
  }
  // Many a page forgets then what was dragged.
  const holdDragEnd = (event) => {
    if (!questions || !event.isTrusted) return
    event.stopImmediatePropagation()
    held.set(event, () => event.target.dispatchEvent(new DragEvent('dragend', event)))
  }
  addEventListener('dragend', holdDragEnd, true)
  const goOn = () => {
    const [next] = held
    if (questions || !next) return
    const [id, work] = next
    held.delete(id)
    setTimeout(goOn)
    work()
  }

  /** The event whose work goes on after an answer. */
  let answered
  const ofWindow = Object.getOwnPropertyDescriptor(window, 'event')
  Object.defineProperty(window, 'event', { ...ofWindow, get: () => answered ?? ofWindow.get.call(window) })
  /** An event that is over no longer knows who has listened and what was dropped, nor does it prevent anything. */
  const keep = (event) => {
    const { currentTarget, dataTransfer, target, preventDefault } = event
    const now = Object.getOwnPropertyDescriptor(Event.prototype, 'currentTarget').get
    Object.defineProperty(event, 'currentTarget', {
      get: () => now.call(event) ?? currentTarget,
      configurable: true,
    })
    const link = event.type === 'click' && !event.defaultPrevented && target.closest?.('a')
    if (link) {
      event.preventDefault()
      event.preventDefault = () => held.delete(event)
      const way = link.cloneNode()
      way.removeAttribute('onclick')
      held.set(event, () => way.click())
    }
    const { checked } = target
    if (event.type === 'click' && checked !== undefined)
      event.preventDefault = () => {
        if (event.eventPhase) preventDefault.call(event)
        else target.checked = !checked
      }
    if (!dataTransfer) return
    const value = new DataTransfer()
    for (const type of dataTransfer.types)
      if (type !== 'Files') value.setData(type, dataTransfer.getData(type))
    for (const file of dataTransfer.files) value.items.add(file)
    Object.defineProperty(event, 'dataTransfer', { value, configurable: true })
  }

  const answerTo = async (text, field) => {
    const { event } = window
    if (event) keep(event)
    questions++
    const isYes = (await show(String(text ?? ''), ['OK', 'Cancel'], field)) === 0
    answered = event
    // First the work that has asked goes on.
    setTimeout(() => {
      answered = undefined
      questions--
      goOn()
    })
    return isYes
  }
  const lost = new Set()
  /** Where nothing can wait. Some ask until they get another answer. */
  const without = (answer) => (question) => {
    const text = String(question ?? '')
    if (lost.has(text)) throw new Error(`This page could not wait for an answer to "${text}".`)
    lost.add(text)
    setTimeout(() => lost.delete(text))
    alert(`${text}\n\n(This page could not wait for an answer, and got none.)`)
    return answer
  }
  window.confirm = Object.assign(without(false), { answer: (text) => answerTo(text) })
  const answer = async (text, value = '') => {
    const field = document.createElement('input')
    field.style = 'display: block; box-sizing: border-box; width: 100%; margin-top: 16px; font: inherit'
    Object.assign(field, { value, ariaLabel: text })
    return (await answerTo(text, field)) ? field.value : null
  }
  window.prompt = Object.assign(without(null), { answer })
  // A page may have a function of its own by that name.
  Function.prototype.answer = function (...values) {
    return this(...values)
  }
}
