// biome-ignore-all lint/performance/useDomNodeTextContent: only what a person would see is read

/** What becomes of forms. Each function travels as text, and uses only `page` (`world.js`). */

/**
 * Watches the forms until `endWatch`. With `holds` none is sent meanwhile, and its own handlers hear nothing.
 * It lapses, should that call be lost.
 */
export function watchForms({ watch, holds, ms }) {
  const { page } = globalThis
  const over = new AbortController()
  const seen = { wasHeld: false, refused: [] }
  let sends = false
  const listen = (type, hear) => addEventListener(type, hear, { capture: true, signal: over.signal })
  listen('click', (event) => {
    const button = event.composedPath()[0].closest?.('button, input')
    sends ||= !!button?.form && /submit|image/.test(button.type)
  })
  listen('keydown', ({ key, target }) => {
    sends ||= key === 'Enter' && !!target.form
  })
  // Pages check single fields at any time; only here it keeps a form back.
  listen('invalid', ({ target }) => {
    if (sends) seen.refused.push(`"${page.nameOf(target)}": ${target.validationMessage}`)
  })
  listen('submit', (event) => {
    seen.refused = []
    if (!holds) return
    event.preventDefault()
    event.stopImmediatePropagation()
    seen.wasHeld = true
  })
  page.watches.set(watch, { seen, over })
  setTimeout(() => over.abort(), ms)
}

/** Whether a form was about to be sent, and what the engine has found wrong in one that it did not send. */
export function endWatch({ watch }) {
  const { watches } = globalThis.page
  const { seen, over } = watches.get(watch) ?? {}
  watches.delete(watch)
  over?.abort()
  return seen
}

/** What the fields hold that somebody writes into, but for words that any request of the page may name. */
export function typedTexts() {
  const OTHERS = '[type=hidden], [type=checkbox], [type=radio], [type=submit], [type=button], [type=file]'
  return [...globalThis.page.elementsIn(document)]
    .filter((element) => element.matches(`input:not(${OTHERS}), textarea`) && element.value)
    .map(({ value }) => value)
    .filter((value) => !`${location.href} ${document.title}`.includes(value))
}

/** The fields that the page itself marks as wrong. */
export function markedFields() {
  const { page } = globalThis
  return [...page.elementsIn(document)]
    .filter((element) => element.matches('[aria-invalid=true]') && page.isVisible(element))
    .map((element) => {
      const hints = ['aria-errormessage', 'aria-describedby'].map((name) => element.getAttribute(name) ?? '')
      const ids = hints.join(' ').split(/\s+/).filter(Boolean)
      const words = ids.map((id) => element.getRootNode().getElementById?.(id)?.innerText ?? '')
      return `"${page.nameOf(element)}": ${words.join(' ').trim() || 'marked as wrong'}`
    })
}
