import { shell } from '../../api/shell.ts'

const WAYS: ((text: string) => Promise<boolean> | boolean | undefined)[] = [
  (text) => shell()?.copyText?.(text),
  (text) => navigator.clipboard.writeText(text).then(() => true),
  byCommand,
]

/**
 * Puts a text on the clipboard; false when there is none, or when the system refused in every way. Letters and mails
 * take the same as `html`, if there is such.
 */
export async function copyToClipboard(text: string, html?: string): Promise<boolean> {
  if (!text) return false
  if (html && copyBoth(text, html)) return true
  for (const way of WAYS) {
    try {
      if (await way(text)) return true
    } catch {}
  }
  return false
}

function copyBoth(text: string, html: string): boolean {
  const answered = new AbortController()
  const answer = (event: ClipboardEvent) => {
    event.preventDefault()
    event.clipboardData!.setData('text/plain', text)
    event.clipboardData!.setData('text/html', html)
    answered.abort()
  }
  document.addEventListener('copy', answer, { capture: true, signal: answered.signal })
  document.execCommand('copy')
  const isDone = answered.signal.aborted
  answered.abort()
  return isDone
}

/** The only way that a page has which came over plain HTTP. */
function byCommand(text: string): boolean {
  const focused = document.activeElement
  const field = Object.assign(document.createElement('textarea'), { value: text, readOnly: true })
  field.style.cssText = 'position: fixed; top: 0; opacity: 0'
  document.body.append(field)
  try {
    field.select()
    return document.execCommand('copy')
  } finally {
    field.remove()
    if (focused instanceof HTMLElement) focused.focus({ preventScroll: true })
  }
}
