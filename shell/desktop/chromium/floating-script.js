/**
 * Runs in the page of a window without a frame, and does the frame's work: the edges resize the window, and
 * what is marked as a title bar moves it. It travels as text, so it refers to nothing outside itself.
 */
export function floatingScript(minimum) {
  if (top !== self) return
  const EDGE = 5
  const root = () => document.documentElement
  /** −1 at the left or upper edge, 1 at the opposite one, else 0. */
  const side = (at, length) => (at < EDGE ? -1 : at >= length - EDGE ? 1 : 0)
  const edgeAt = ({ clientX, clientY }) => [side(clientX, innerWidth), side(clientY, innerHeight)]

  function isTitleBar(element) {
    if (!element) return false
    const region = getComputedStyle(element).getPropertyValue('-webkit-app-region')
    return region === 'drag' || (region !== 'no-drag' && isTitleBar(element.parentElement))
  }

  /** The new start and length along one axis, after the pointer has come so far. */
  function pulled(start, length, least, edge, far) {
    const grown = Math.max(least, length + edge * far)
    return [edge < 0 ? start + length - grown : start, grown]
  }

  addEventListener('pointermove', (event) => {
    const [across, down] = edgeAt(event)
    const compass = ['n', '', 's'][down + 1] + ['w', '', 'e'][across + 1]
    if (!event.buttons) root().style.cursor = compass && `${compass}-resize`
  })

  addEventListener(
    'pointerdown',
    (press) => {
      const [across, down] = edgeAt(press)
      if (press.button || !(across || down || isTitleBar(press.target))) return
      const [left, upper, width, height] = [screenX, screenY, outerWidth, outerHeight]
      const follow = (move) => {
        const [right, lower] = [move.screenX - press.screenX, move.screenY - press.screenY]
        if (!across && !down) return moveTo(left + right, upper + lower)
        const [x, newWidth] = pulled(left, width, minimum.width, across, right)
        const [y, newHeight] = pulled(upper, height, minimum.height, down, lower)
        resizeTo(newWidth, newHeight)
        moveTo(x, y)
      }
      press.preventDefault()
      root().setPointerCapture(press.pointerId)
      root().addEventListener('pointermove', follow)
      root().addEventListener('lostpointercapture', () => root().removeEventListener('pointermove', follow), {
        once: true,
      })
    },
    true,
  )
}
