import type { Element, Root } from 'hast'
import { element } from './elements.ts'
import { textNodes } from './marks.ts'

/** Elements in which the last words can stand. */
const PLACES = [
  ...['p', 'h1', 'h2', 'h3', 'h4', 'h5', 'h6', 'ul', 'ol', 'li', 'blockquote', 'pre'],
  ...['table', 'thead', 'tbody', 'tr', 'th', 'td'],
]

/** Puts the streaming caret right behind the last word. */
export const caret = () => (tree: Root) => {
  const place = lastPlace(tree)
  // Code ends with a line break, behind which the caret would take a line of its own.
  const text = [...textNodes(place)].at(-1)?.node
  if (text) text.value = text.value.replace(/\n$/, '')
  place.children.push(element('span', [], { className: ['reply-caret-end'] }))
}

function lastPlace(place: Root | Element): Root | Element {
  const last = place.children.findLast((child) => child.type !== 'text' || child.value.trim())
  return last?.type === 'element' && PLACES.includes(last.tagName) ? lastPlace(last) : place
}
