import { redactText } from './redact.ts'

const ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }

export const escapeHtml = (value: unknown) =>
  String(value ?? '').replace(/[&<>"']/g, (character) => ESCAPES[character])

const FENCE = /^\s*```/
const HEADING = /^(#{1,6})\s+(.*)$/
const QUOTE = /^\s*>\s?/
const BULLET = /^\s*[-*]\s+(.*)$/
const NUMBER = /^\s*\d+\.\s+(.*)$/
const ROW = /^\|.*\|/
const RULE = /^[\s:|-]*-[\s:|-]*$/
/** Whatever ends a paragraph. */
const STARTS = [/^\s*$/, FENCE, HEADING, QUOTE, BULLET, NUMBER, ROW]

/** A chat's title is an h1 and its messages have h2. */
const LEVELS_LOWER = 2

/**
 * Turns a small part of Markdown into HTML. The text is escaped before anything else is looked at, so that
 * no markup of its own gets through.
 */
export function renderMarkdownToHtml(markdown: unknown, redact = true): string {
  const lines = String(redactText(markdown, redact) ?? '').split(/\r?\n/)
  const blocks: string[] = []
  let list = ''
  let at = 0

  /** The lines from here on that pass the test; the next block begins behind them. */
  const take = (fits: (line: string) => boolean) => {
    const from = at
    while (at < lines.length && fits(lines[at])) at++
    return lines.slice(from, at)
  }
  const openList = (tag: string) => {
    if (list && list !== tag) blocks.push(`</${list}>`)
    if (tag && list !== tag) blocks.push(`<${tag}>`)
    list = tag
  }

  while (at < lines.length) {
    const line = lines[at]
    const item = BULLET.exec(line) ?? NUMBER.exec(line)
    if (item) {
      openList(BULLET.test(line) ? 'ul' : 'ol')
      blocks.push(`<li>${inline(item[1])}</li>`)
      at++
      continue
    }
    openList('')
    if (FENCE.test(line)) {
      at++
      const code = take((next) => !FENCE.test(next))
      at++
      blocks.push(codeBlock(code, line.replace(FENCE, '').trim()))
    } else if (ROW.test(line) && RULE.test(lines[at + 1] ?? '')) {
      at += 2
      blocks.push(table(line, take((next) => ROW.test(next))))
    } else if (HEADING.test(line)) {
      const [, marks, text] = HEADING.exec(line)!
      const level = Math.min(marks.length + LEVELS_LOWER, 6)
      blocks.push(`<h${level}>${inline(text)}</h${level}>`)
      at++
    } else if (QUOTE.test(line)) {
      const quoted = take((next) => QUOTE.test(next)).map((next) => inline(next.replace(QUOTE, '')))
      blocks.push(`<blockquote>${quoted.join('<br>')}</blockquote>`)
    } else if (line.trim()) {
      at++
      const text = [line, ...take((next) => !STARTS.some((start) => start.test(next)))]
      blocks.push(`<p>${text.map(inline).join('<br>')}</p>`)
    } else at++
  }
  openList('')
  return blocks.join('\n')
}

function codeBlock(lines: string[], language: string): string {
  const name = language && ` class="language-${escapeHtml(language)}"`
  return `<pre><code${name}>${escapeHtml(lines.join('\n'))}</code></pre>`
}

function table(head: string, rows: string[]): string {
  const row = (line: string, tag: string) => {
    const cells = line
      .trim()
      .replace(/^\||\|$/g, '')
      .split('|')
    return `<tr>${cells.map((cell) => `<${tag}>${inline(cell.trim())}</${tag}>`).join('')}</tr>`
  }
  const body = rows.map((line) => row(line, 'td')).join('')
  return `<table><thead>${row(head, 'th')}</thead><tbody>${body}</tbody></table>`
}

/** Holds the place of a code span, whose own marks mean nothing. */
const PLACE = '\u0000'

function inline(text: string): string {
  const spans: string[] = []
  return escapeHtml(text.replaceAll(PLACE, ''))
    .replace(/`([^`]+)`/g, (_, code) => {
      spans.push(`<code>${code}</code>`)
      return PLACE
    })
    .replace(/\*\*([^*]+)\*\*/g, '<strong>$1</strong>')
    .replace(/(^|[^*])\*([^*\n]+)\*/g, '$1<em>$2</em>')
    .replace(
      /\[([^[\]]+)\]\((https?:[^)\s]+)\)/g,
      '<a href="$2" target="_blank" rel="noreferrer">$1</a>',
    )
    .replaceAll(PLACE, () => spans.shift()!)
}
