import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import Markdown, { type Components } from 'react-markdown'
import type { Pluggable, PluggableList } from 'unified'
import { withSmallNotes } from '../../../common/marked-text.ts'
import { copyToClipboard } from '../widgets/copy.ts'
import { FORMULAS } from './extras.ts'
import { formulaLetters, paragraphOf } from './formula-letters.ts'
import { plainTags } from './plain-tags.ts'
import { syntax } from './syntax.ts'
import { isTooHard } from './too-hard.ts'

/** Plain editors get the text as it is, letters and mails what it looks like. */
export const copyMarkdown = (text: string) => copyToClipboard(text, asDocument(text).innerHTML)

/** In pixels. In a mail nothing else keeps the columns of a table apart. */
export const CELL_PADDING = 4

/** What lies on this PC has no address that leads there from a letter. */
export const isOwnAddress = (address = '') => URL.parse(address, location.href)?.origin === location.origin

const views: Components = {
  a: ({ href, children }) => (isOwnAddress(href) ? children : <a href={href}>{children}</a>),
  // The mail would fetch a picture at once, and with its address might tell a stranger what the answer holds.
  img: ({ src, alt }) => (!src || isOwnAddress(src) ? alt : <a href={src}>{alt || src}</a>),
  ul: ({ children }) => <ul>{children}</ul>,
  li: ({ children }) => <li>{children}</li>,
  table: ({ children }) => <table cellPadding={CELL_PADDING}>{children}</table>,
  input: ({ checked }) => (checked ? '☑' : '☐'),
  // Writer shows the words in a <del> as if they still held.
  del: 's',
  code({ className, children }) {
    if (className === 'math-display') return <p>{children}</p>
    return className === 'math-inline' ? children : <code>{children}</code>
  },
}

/** As the window draws them, once it has drawn any. */
const typesetting = (): PluggableList =>
  (FORMULAS.loaded ?? []).map(
    (plugin) => [[plugin].flat()[0], { strict: false, output: 'mathml' }] as Pluggable,
  )

/** A Markdown text as a bare document, for the world outside the window: without colours, buttons and classes. */
export function asDocument(text: string): HTMLElement {
  const place = document.createElement('div')
  if (isTooHard(text)) place.textContent = text
  else {
    const content = (
      <Markdown remarkPlugins={syntax} rehypePlugins={[plainTags, ...typesetting()]} components={views}>
        {withSmallNotes(text)}
      </Markdown>
    )
    flushSync(() => createRoot(place).render(content))
    for (const formula of place.querySelectorAll('.katex, .katex-error')) spellOut(formula)
  }
  return place
}

/** One that could not be read stays as it was written. */
function spellOut(formula: Element): void {
  const math = formula.querySelector('math')
  const letters = math ? formulaLetters(formula) : [new Text(formula.textContent)]
  formula.replaceWith(...(math?.getAttribute('display') === 'block' ? [paragraphOf(letters)] : letters))
}
