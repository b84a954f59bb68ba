// biome-ignore-all lint/performance/useDomNodeTextContent: only what a person would see is read

/** Adds to `page` (`world.js`) how its text is read: whole, or from where a long page stands. */
export function pageText() {
  const { page } = globalThis
  if (page.text) return

  const shadowRoots = () => [...page.elementsIn(document)].flatMap(({ shadowRoot }) => shadowRoot ?? [])

  /** Of a closed list the engine reads every option. What is chosen there stands among the elements. */
  const withoutClosedLists = (read) => {
    const sheet = new CSSStyleSheet()
    sheet.replaceSync(
      'select:not([multiple], [size]) { visibility: hidden !important; transition: none !important }',
    )
    const roots = [document, ...shadowRoots()].filter((root) => root.querySelector('select'))
    for (const root of roots) root.adoptedStyleSheets.push(sheet)
    try {
      return read()
    } finally {
      for (const root of roots)
        root.adoptedStyleSheets = root.adoptedStyleSheets.filter((other) => other !== sheet)
    }
  }

  /** What components draw by themselves follows at the end. */
  page.text = () =>
    withoutClosedLists(() => {
      const drawn = shadowRoots()
        .flatMap(({ children }) => [...children])
        .map((child) => (child.checkVisibility() && child.innerText?.trim()) || '')
      return [document.body?.innerText ?? '', ...drawn.filter(Boolean)].join('\n')
    })

  const LARGE = { width: 240, height: 120 }
  const MOST = 10

  /** No text tells of what a picture shows, such as a chart: that needs a look. */
  page.largePictures = () => {
    const lines = []
    for (const element of page.elementsIn(document)) {
      if (!element.matches('img, canvas, svg, video')) continue
      const { width, height, top, bottom } = element.getBoundingClientRect()
      const isHere = bottom > 0 && top < innerHeight && element.checkVisibility({ checkOpacity: true })
      if (!isHere || width < LARGE.width || height < LARGE.height) continue
      const name = page.nameOf(element)
      lines.push(`${name ? `"${name}"` : 'no name'} (${Math.round(width)} × ${Math.round(height)})`)
    }
    return lines.slice(0, MOST)
  }

  /** Where the text begins that shows in a field. */
  page.scrolledTo = (field) => {
    const { left, top } = field.getBoundingClientRect()
    const EDGE = 6
    const first = field.scrollTop && document.caretPositionFromPoint(left + EDGE, Math.max(top, 0) + EDGE)
    return first?.offsetNode === field ? first.offset : 0
  }

  /** Where the part of a text begins that is in view or below it. */
  function firstSeen(node) {
    const range = document.createRange()
    const LINE = 200
    let [from, to] = [0, node.length]
    while (from < to) {
      const middle = (from + to) >> 1
      range.setStart(node, middle)
      range.setEnd(node, Math.min(middle + LINE, node.length))
      if (range.getClientRects()[0]?.bottom < 0) from = middle + 1
      else to = middle
    }
    return from
  }

  /** At least that many characters, where there are so many. No secret is cut in two. */
  page.textFromView = (length, secrets) => {
    const parts = []
    let count = 0
    const add = (text) => {
      if (text.trim()) parts.push(text.trim())
      count += text.length
    }
    const scrolled = page.scroller()
    function read(parent) {
      const edge =
        scrolled !== document.scrollingElement && scrolled.contains(parent)
          ? scrolled.getBoundingClientRect().top
          : 0
      for (const node of parent.childNodes) {
        if (count > length) return
        if (node.nodeType === Node.TEXT_NODE) {
          let from = firstSeen(node)
          for (const secret of secrets) {
            const start = node.data.lastIndexOf(secret, from)
            if (start >= 0 && start + secret.length > from) from = start
          }
          add(node.data.slice(from))
        }
        if (node.nodeType !== Node.ELEMENT_NODE) continue
        const { top, bottom, height } = node.getBoundingClientRect()
        if (getComputedStyle(node).display === 'contents' || node.contains(scrolled)) read(node)
        else if (!node.checkVisibility()) continue
        else if (top >= edge) add(node.innerText ?? '')
        // What floats or is laid out freely reaches over its parent.
        else if (bottom >= edge || !height) read(node)
      }
    }
    withoutClosedLists(() => read(document.body))
    return parts.join('\n')
  }
}
