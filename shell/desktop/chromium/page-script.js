/**
 * Runs in every document of a window before any script of its own. It keeps the browser out of sight, and
 * it gives the interface (the top frame at its own origin, nothing else) its way to the program. It travels
 * as text, so it refers to nothing outside itself.
 */
export function pageScript({ origin, wire, inlet, browserKeys, bridge }) {
  const send = globalThis[wire]
  delete globalThis[wire]
  // What the program shows of strangers is shut in: its address may be ours, its origin is not.
  const isInterface = top === self && self.origin === origin && !!send
  const tell = (name, ...args) => {
    if (isInterface) send(JSON.stringify([0, name, args]))
  }

  const nameOf = (event) =>
    [
      event.ctrlKey && 'Control',
      event.altKey && 'Alt',
      event.shiftKey && 'Shift',
      event.key.length === 1 ? event.key.toUpperCase() : event.key,
    ]
      .filter(Boolean)
      .join('+')

  const ownKeys = { 'Control+Q': 'quit', F5: 'reload', 'Control+R': 'reload' }
  const dropBrowserKey = (event) => {
    const name = nameOf(event)
    if (!event.defaultPrevented && (ownKeys[name] || browserKeys.includes(name))) event.preventDefault()
  }
  const hearKey = (event) => {
    const key = isInterface && ownKeys[nameOf(event)]
    // While the person presses keys to bind them, a wrong guess must not end the program.
    if (key && !document.querySelector('[data-takes-keys]')) {
      event.preventDefault()
      tell('key', key)
    }
    if (!event.isTrusted) return
    // Added anew for each key, it comes after every listener of the page.
    removeEventListener('keydown', dropBrowserKey)
    addEventListener('keydown', dropBrowserKey)
  }
  // The engine's menu is useful on text and pictures; elsewhere it offers what browsers do.
  const dropMenu = (event) => {
    const isUseful =
      String(getSelection()) || event.target.closest?.('input, textarea, img, video, [contenteditable]')
    if (!isUseful) event.preventDefault()
  }
  const hear = () => {
    addEventListener('keydown', hearKey, true)
    addEventListener('contextmenu', dropMenu)
  }
  hear()

  if (!isInterface) {
    // An artifact's page is written over another one, which ends every listener.
    new MutationObserver(hear).observe(document, { childList: true })
    return
  }

  // What `handOnKeys` has heard in a frame. Only the program's own scripts know the name.
  addEventListener('message', ({ data }) => {
    const pressed = data?.[wire]
    if (pressed)
      document.body.dispatchEvent(
        new KeyboardEvent('keydown', { ...pressed, bubbles: true, cancelable: true }),
      )
  })

  const link = (address) => {
    const url = URL.parse(address, document.baseURI)
    if (url) tell('link', url.href)
  }
  window.open = (address) => {
    link(address)
    return null
  }
  const followLink = (event) => {
    const anchor = event.composedPath().find((node) => node.href && node.localName === 'a')
    const opensNew = event.button === 1 || event.ctrlKey || event.shiftKey || event.metaKey
    if (!anchor || anchor.download || event.defaultPrevented || event.button > 1) return
    if (!opensNew && (!anchor.target || anchor.target === '_self')) return
    event.preventDefault()
    link(anchor.href)
  }
  addEventListener('click', followLink)
  addEventListener('auxclick', followLink)

  // The page itself never leaves: the program loads it, and shows elsewhere what does not belong here.
  navigation.addEventListener('navigate', (event) => {
    if (event.destination.sameDocument || event.downloadRequest !== null) return
    event.preventDefault()
    if (event.navigationType === 'reload') tell('key', 'reload')
    else link(event.destination.url)
  })
  // With that, only a window that is about to close asks; the program answers.
  addEventListener('beforeunload', (event) => event.preventDefault())

  // What the engine draws into the title bar: a menu of its own, then the window's buttons.
  const overlay = navigator.windowControlsOverlay
  const tellTitleBar = () => {
    const bar = document.querySelector('meta[name=theme-color]')
    if (!overlay?.visible || !bar) return
    const paint = new OffscreenCanvas(1, 1).getContext('2d')
    paint.fillStyle = bar.content
    paint.fillRect(0, 0, 1, 1)
    const { right, height } = overlay.getTitlebarAreaRect()
    const [red, green, blue] = paint.getImageData(0, 0, 1, 1).data
    const color = [red, green, blue]
    tell('titleBar', { width: innerWidth - right, height, color, pixelRatio: devicePixelRatio })
  }
  addEventListener('load', tellTitleBar)
  overlay?.addEventListener('geometrychange', tellTitleBar)

  if (!bridge) return
  const waiting = new Map()
  const listeners = new Map()
  let last = 0
  const call =
    (name) =>
    (...args) =>
      new Promise((resolve, reject) => {
        waiting.set(++last, { resolve, reject })
        send(JSON.stringify([last, name, args]))
      })
  // The interface begins to listen some time after its page has loaded: until then its news is kept.
  const heard = new Set()
  const kept = []
  const nowHeard = (name) => {
    if (heard.has(name)) return
    setTimeout(() => {
      // Not before, or what comes now would overtake what was kept.
      heard.add(name)
      kept.splice(0).forEach(receive)
    })
  }
  window.addEventListener = (name, ...rest) => {
    EventTarget.prototype.addEventListener.call(window, name, ...rest)
    nowHeard(name)
  }
  const listen = (name) => (listener) => {
    const own = listeners.get(name) ?? listeners.set(name, new Set()).get(name)
    own.add(listener)
    nowHeard(name)
    return () => own.delete(listener)
  }
  const receive = (message) => {
    const { id, value, error, listener, event } = message
    if (!id && !heard.has(event ?? listener)) kept.push(message)
    else if (event) dispatchEvent(new CustomEvent(event, { detail: value }))
    else if (listener) for (const tell of listeners.get(listener) ?? []) tell(value)
    else {
      const { resolve, reject } = waiting.get(id)
      waiting.delete(id)
      if (error === undefined) resolve(value)
      else reject(new Error(error))
    }
  }
  // The program takes this away within milliseconds and keeps the only reference.
  Object.defineProperty(globalThis, inlet, { value: receive, configurable: true })
  /** The window's own buttons take their symbols' colour from the bar's. */
  const setTitleBar = (color) => {
    const bar = document.querySelector('meta[name=theme-color]') ?? document.createElement('meta')
    bar.name = 'theme-color'
    bar.content = color
    document.head.append(bar)
    tellTitleBar()
  }
  const members = [
    ...Object.entries(bridge.values),
    ['locale', navigator.language || 'en'],
    ['setTitleBar', setTitleBar],
    ...bridge.calls.map((name) => [name, call(name)]),
    ...bridge.listeners.map((name) => [name, listen(name)]),
  ]
  Object.defineProperty(globalThis, 'brennicShell', { value: Object.freeze(Object.fromEntries(members)) })
}
