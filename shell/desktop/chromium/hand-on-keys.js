/**
 * Hands shortcuts on to the interface that are pressed in a frame inside it, such as an artifact, and that the page
 * there has no use for. It runs in a world of its own, where no page can pretend that a key was pressed, and travels as
 * text.
 */
export function handOnKeys(origin, wire) {
  if (top === self) return
  // AltGr and an Apple's Option write signs.
  const isAltFree = !navigator.platform.startsWith('Mac')
  const handOn = (event) => {
    const { key, code, ctrlKey, shiftKey, altKey, metaKey, repeat } = event
    const isShortcut = ctrlKey || metaKey || (altKey && isAltFree) || /^F\d/.test(key)
    if (!isShortcut || event.getModifierState('AltGraph') || event.defaultPrevented || !event.isTrusted)
      return
    top.postMessage({ [wire]: { key, code, ctrlKey, shiftKey, altKey, metaKey, repeat } }, origin)
  }
  const hearKey = ({ isTrusted }) => {
    if (!isTrusted) return
    // Added anew for each key, it comes after every listener of the page.
    removeEventListener('keydown', handOn)
    addEventListener('keydown', handOn)
  }
  const hear = () => addEventListener('keydown', hearKey, true)
  hear()
  // An artifact's page is written over another one, which ends every listener.
  new MutationObserver(hear).observe(document, { childList: true })
}
