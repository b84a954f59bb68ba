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
    // A bare "%" stands for itself, and so does "€", which takes several bytes.
    const bytes = text
      .replace(/[\u0080-\uffff]+/g, encodeURIComponent)
      .replace(/%([\da-f]{2})/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16)))
    return new Blob([Uint8Array.from(isBase64 ? atob(bytes) : bytes, (sign) => sign.charCodeAt(0))], { type })
  }
  const hand = (link) => {
    const file = fileIn(link.getAttribute('href'))
    if (file) save(link.getAttribute('download') || 'download', file)
  }
  const hear = (event) => {
    const link = event.isTrusted && event.composedPath().find((one) => one.matches?.('a[download]'))
    // Only once the page has done its part is it known what the link saves, if anything.
    if (link) setTimeout(() => event.defaultPrevented || hand(link))
  }
  // A page may keep a click from going up to the window, but not from coming down.
  addEventListener('click', hear, true)
  // Most pages make a link just for this, which may stand nowhere, and click on it themselves.
  const { prototype } = HTMLAnchorElement
  const { dispatchEvent } = prototype
  prototype.dispatchEvent = function (event) {
    const isFollowed = dispatchEvent.call(this, event)
    if (isFollowed && event.type === 'click' && this.matches('[download]')) hand(this)
    return isFollowed
  }
  prototype.click = function () {
    this.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, composed: true }))
  }
}
