/**
 * A sandbox saves no files, since a page could do so without being asked. What a link of the page would save is given to
 * `save`, which knows whether somebody has clicked. It travels as text, so it refers to nothing outside itself.
 */
export function handFiles(save) {
  // A page lets go of an address as soon as the click is done.
  const files = new Map()
  const { createObjectURL, revokeObjectURL } = URL
  URL.createObjectURL = (file) => {
    const url = createObjectURL(file)
    files.set(url, file)
    return url
  }
  URL.revokeObjectURL = (url) => {
    files.delete(url)
    revokeObjectURL(url)
  }

  const fileIn = (url) => {
    const [, type, isBase64, text] = /^data:([^,]*?)(;base64)?,(.*)$/is.exec(url) ?? []
    if (text === undefined) return files.get(url)
    // A bare "%" stands for itself.
    const bytes = text.replace(/%([\da-f]{2})/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16)))
    return new Blob([Uint8Array.from(isBase64 ? atob(bytes) : bytes, (sign) => sign.charCodeAt(0))], { type })
  }
  const hand = (event) => {
    const link = event.target.closest?.('a[download]')
    const file = link && !event.defaultPrevented && fileIn(link.href)
    if (!file) return
    event.preventDefault()
    save(link.download, file)
  }
  addEventListener('click', hand)
  for (const name of ['click', 'dispatchEvent']) {
    const act = HTMLAnchorElement.prototype[name]
    HTMLAnchorElement.prototype[name] = function (...given) {
      // Most pages make a link just for this, and the window hears nothing of one that stands nowhere.
      if (!this.isConnected) this.addEventListener('click', hand, { once: true })
      return act.apply(this, given)
    }
  }
}
