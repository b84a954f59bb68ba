// biome-ignore-all lint/performance/useDomNodeTextContent: only what a person would see is read

/**
 * What the browser does inside pages. Each function travels as text, so it refers to nothing outside itself.
 * They run beside the page's own scripts, and keep there, for as long as the document lives, what no page
 * can read or forge: `numbered` (the elements of the last snapshot) and `filled` (fields with a secret).
 */

export function readElements({ limits, numbers, secrets, hidden }) {
  const roles = 'button link checkbox radio tab menuitem option switch combobox textbox'.split(' ')
  const interactive = [
    'a[href], button, input:not([type=hidden]), textarea, select, summary, label[for]',
    ...roles.map((role) => `[role=${role}]`),
    '[contenteditable=""], [contenteditable=true], [onclick]',
  ].join(', ')
  const filled = [...(globalThis.filled ?? [])]
  const written = filled.map((field) => field.isContentEditable && field.innerText.trim()).filter(Boolean)
  // Before anything is cut short: half a secret would not be found.
  const hide = (text) =>
    [...secrets, ...written].reduce((rest, secret) => rest.replaceAll(secret, hidden), text)

  function isVisible(element) {
    const { width, height } = element.getBoundingClientRect()
    if (width < 2 || height < 2) return false
    const { visibility, display, opacity } = getComputedStyle(element)
    return visibility !== 'hidden' && display !== 'none' && opacity !== '0'
  }

  function nameOf(element) {
    const attribute = (name) => element.getAttribute(name)
    const name = [
      attribute('aria-label'),
      attribute('title'),
      !filled.includes(element) && element.innerText,
      ...['placeholder', 'alt', 'name'].map(attribute),
      element.localName === 'a' && attribute('href'),
      element.labels?.[0]?.innerText,
    ].find((text) => typeof text === 'string' && text.trim())
    return hide(name ?? '')
      .trim()
      .replace(/\s+/g, ' ')
      .slice(0, limits.name)
  }

  function valuePart(element) {
    if (element.matches('input[type=password i]')) return ' (password field)'
    if (!element.matches('input, textarea') || !element.value) return ''
    if (filled.includes(element) || hide(element.value) !== element.value) return ''
    return ` value="${element.value.slice(0, limits.value).replace(/\n/g, ' ')}"`
  }

  function lineOf(element, index) {
    const { localName } = element
    const role = element.getAttribute('role') || (localName === 'input' ? `input:${element.type}` : localName)
    const options = localName === 'select' && [...element.options].slice(0, limits.options)
    const { top, bottom } = element.getBoundingClientRect()
    return [
      `[${index + 1}] ${role} "${nameOf(element)}"`,
      valuePart(element),
      element.checked === true && ' (checked)',
      element.disabled === true && ' (disabled)',
      options && ` options=[${options.map(({ text }) => hide(text).trim()).join(' | ')}]`,
      (bottom < 0 || top > innerHeight) && ' (scroll to see)',
    ]
      .filter(Boolean)
      .join('')
  }

  const elements = document
    .querySelectorAll(interactive)
    .values()
    .filter(isVisible)
    .take(limits.elements)
    .toArray()
  if (numbers) {
    const mark = 'data-brennic-ref'
    for (const element of document.querySelectorAll(`[${mark}]`)) element.removeAttribute(mark)
    for (const [index, element] of elements.entries()) element.setAttribute(mark, index + 1)
    globalThis.numbered = elements
  }
  return {
    url: hide(location.href),
    title: hide(document.title),
    elements: elements.map(lineOf).join('\n'),
    text: hide(document.body?.innerText ?? '')
      .replace(/\n{3,}/g, '\n\n')
      .slice(0, limits.text),
    scroll: Math.round(scrollY),
    height: document.documentElement?.scrollHeight ?? 0,
    viewport: innerHeight,
  }
}

export function hasText({ text, secrets }) {
  return secrets
    .reduce((rest, secret) => rest.replaceAll(secret, '\n'), document.body.innerText)
    .includes(text)
}

/** Brings an element into view, and says where to click it. */
export function pointAt({ ref }) {
  const element = globalThis.numbered?.[ref - 1]
  if (!element?.isConnected || !element.getClientRects().length) return null
  element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' })

  // The engine's menus and lists would open on the person's screen, and take their keyboard.
  const signal = AbortSignal.timeout(1500)
  const keepShut = (type, selector) =>
    addEventListener(type, (event) => event.target.closest?.(selector) && event.preventDefault(), { signal })
  keepShut('contextmenu', '*')
  keepShut('mousedown', 'select:not([multiple], [size])')
  keepShut('click', 'input[type=color]')

  // The middle of a link that runs over two lines lies beside it.
  const { x, y, width, height } = element.getClientRects()[0]
  return { x: Math.round(x + width / 2), y: Math.round(y + height / 2) }
}

export function focusField({ ref, clear, secret }) {
  const element = ref === undefined ? document.activeElement : globalThis.numbered?.[ref - 1]
  if (!element?.isConnected) return 'gone'
  if (ref !== undefined) {
    element.scrollIntoView({ block: 'center', behavior: 'instant' })
    element.focus()
  }
  // A label or a frame around a field passes the focus on. Text must not land wherever it happened to be.
  const field = document.activeElement
  if (ref !== undefined && !element.contains(field) && element.control !== field) return 'no field'
  if (ref !== undefined && !field.matches(':read-write')) return 'no field'
  if (secret) {
    // Else the engine would remember the value in its profile.
    field.setAttribute('autocomplete', 'off')
    globalThis.filled = new Set([...(globalThis.filled ?? []), field])
  }
  if (ref === undefined) return 'ready'
  if (!clear) {
    getSelection().modify('move', 'forward', 'documentboundary')
  } else if (field.isContentEditable) {
    field.textContent = ''
  } else {
    // From here this is the built-in setter, whatever the page has put in its place.
    field.value = ''
    field.dispatchEvent(new Event('input', { bubbles: true }))
  }
  return 'ready'
}

/** Fields for dates and times take no text, only a whole value. Nothing when the focused one is another. */
export function setDate({ text }) {
  const field = document.activeElement
  if (!/^(date|time|datetime-local|month|week)$/.test(field.type)) return null
  field.value = text.trim()
  for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }))
  return { type: field.type, isSet: !!field.value }
}

/** Keys that open the engine's lists and calendars: those would come onto the person's screen. */
export function keepListsShut() {
  const listener = { capture: true, signal: AbortSignal.timeout(1500) }
  const isOpener = ({ key, altKey }) => [' ', 'F4'].includes(key) || (altKey && /^Arrow(Up|Down)$/.test(key))
  const hasList = ({ type }) => /^(select-one|color|date|time|datetime-local|month|week)$/.test(type)
  addEventListener(
    'keydown',
    (event) => isOpener(event) && hasList(event.target) && event.preventDefault(),
    listener,
  )
}

/** Until `releaseForms`, no form is sent, and its own handlers hear nothing. It lapses, should that call be lost. */
export function holdForms({ ms }) {
  const hold = { end: new AbortController(), wasNeeded: false }
  const stop = (event) => {
    event.preventDefault()
    event.stopImmediatePropagation()
    hold.wasNeeded = true
  }
  addEventListener('submit', stop, { capture: true, signal: hold.end.signal })
  setTimeout(() => hold.end.abort(), ms)
  globalThis.hold = hold
}

/** Whether a form was about to be sent. */
export function releaseForms() {
  const { hold } = globalThis
  globalThis.hold = undefined
  hold?.end.abort()
  return !!hold?.wasNeeded
}

export function chooseOption({ ref, value }) {
  const list = globalThis.numbered?.[ref - 1]
  if (!list?.isConnected || list.localName !== 'select') return null
  const wanted = value.toLowerCase()
  const options = [...list.options]
  const option =
    options.find(({ value, text }) => [value, text.trim()].some((name) => name.toLowerCase() === wanted)) ??
    options.find(({ text }) => text.toLowerCase().includes(wanted))
  if (!option) return null
  list.selectedIndex = option.index
  for (const type of ['input', 'change']) list.dispatchEvent(new Event(type, { bubbles: true }))
  return option.text
}

export function scrollPage({ direction, screens }) {
  const step = innerHeight * screens
  const ends = { top: 0, bottom: document.documentElement.scrollHeight, up: scrollY - step }
  scrollTo({ top: ends[direction] ?? scrollY + step, behavior: 'instant' })
}

/** The file field that an element is, holds or stands near; else the page's first. */
export function uploadField({ ref }) {
  const FIELD = 'input[type=file]'
  const numbered = globalThis.numbered?.[ref - 1]
  const element = numbered?.isConnected ? numbered : undefined
  if (element?.matches(FIELD)) return element
  const near = element?.querySelector(FIELD) ?? element?.closest('form, section, div')?.querySelector(FIELD)
  return near ?? document.querySelector(FIELD) ?? undefined
}

/** Until `uncoverSecrets`, no secret can be read in a picture: in its field, or where the page repeats it. */
export function coverSecrets({ secrets }) {
  const mark = 'data-brennic-secret'
  const fields = [...document.querySelectorAll('input, textarea')]
  const holders = fields.filter(({ value }) => secrets.some((secret) => value.includes(secret)))
  const covered = [...(globalThis.filled ?? []), ...holders]
  const texts = document.createTreeWalker(document, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const { data, parentElement } = texts.currentNode
    if (secrets.some((secret) => data.includes(secret))) covered.push(parentElement)
  }
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(`[${mark}], [${mark}] * { -webkit-text-security: disc !important }`)
  document.adoptedStyleSheets.push(sheet)
  for (const element of covered) element.setAttribute(mark, '')
  globalThis.uncover = () => {
    document.adoptedStyleSheets = document.adoptedStyleSheets.filter((other) => other !== sheet)
    for (const element of covered) element.removeAttribute(mark)
  }
}

/** Whether this is the document that was covered. */
export function uncoverSecrets() {
  const { uncover } = globalThis
  globalThis.uncover = undefined
  uncover?.()
  return !!uncover
}

/** A list that drops down is a window of its own otherwise, which no picture of the page shows. */
export function drawListsInPage() {
  if (globalThis.lists) return
  globalThis.lists = new CSSStyleSheet()
  globalThis.lists.replaceSync('select, ::picker(select) { appearance: base-select !important }')
  document.adoptedStyleSheets.push(globalThis.lists)
}
