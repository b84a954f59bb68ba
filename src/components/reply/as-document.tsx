import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import Markdown, { type Components } from 'react-markdown'
import { copyToClipboard } from '../widgets/copy.ts'
import { syntax } from './syntax.ts'
import { isTooHard } from './too-hard.ts'

/** Plain editors get the text as it is, letters and mails what it looks like. */
export const copyMarkdown = (text: string) => copyToClipboard(text, asDocument(text).innerHTML)

/** In pixels. In a mail nothing else keeps the columns of a table apart. */
export const CELL_PADDING = 4

const views: Components = {
  table: ({ children }) => <table cellPadding={CELL_PADDING}>{children}</table>,
  input: ({ checked }) => (checked ? '☑' : '☐'),
  code: ({ className, children }) => (className?.startsWith('math') ? children : <code>{children}</code>),
}

/** A Markdown text as a bare document, for the world outside the window: without colours, buttons and classes. */
export function asDocument(text: string): HTMLElement {
  const place = document.createElement('div')
  if (isTooHard(text)) place.textContent = text
  else {
    const content = (
      <Markdown remarkPlugins={syntax} components={views}>
        {text}
      </Markdown>
    )
    flushSync(() => createRoot(place).render(content))
  }
  return place
}
