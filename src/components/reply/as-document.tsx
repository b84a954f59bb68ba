import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import Markdown, { type Components } from 'react-markdown'
import { copyToClipboard } from '../widgets/copy.ts'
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

/** A Markdown text as a bare document, for the world outside the window: without colours, buttons and classes. */
export function asDocument(text: string): HTMLElement {
  const place = document.createElement('div')
  if (isTooHard(text)) place.textContent = text
  else {
    const content = (
      <Markdown remarkPlugins={syntax} rehypePlugins={[plainTags]} components={views}>
        {text}
      </Markdown>
    )
    flushSync(() => createRoot(place).render(content))
  }
  return place
}
