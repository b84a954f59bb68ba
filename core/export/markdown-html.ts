import katex from 'katex'
import 'katex/contrib/mhchem'
import { drawFence } from '../../common/diagrams/draw-fence.ts'
import { PRINT_THEME } from '../../common/diagrams/theme.ts'
import { escapeHtml } from '../../common/html.ts'
import { tableCells } from '../../common/markdown.ts'
import { withBoxes } from '../../common/marked-text.ts'
import { wrappedLines } from '../../common/wrapped-lines.ts'
import { FORMULA, texOf } from '../../common/written/formulas.ts'

const FENCE = /^\s*`{3,}/
const HEADING = /^(#{1,6})\s+(.*)$/s
const QUOTE = /^\s*>\s?/
const BULLET = /^\s*[-*]\s+(.*)$/s
const NUMBER = /^\s*(\d+)\.\s+(.*)$/s
const ROW = /^\|.*\|/
const RULE = /^(?=[^-]*-)[\s:|-]+$/
/** Models set their sections apart with it. */
const DIVIDER = /^\s*([-*_])(?:\s*\1){2,}\s*$/
/** Where a formula on lines of its own begins and ends. */
const FORMULA_LINE = /^\s*(?:\$\$|\\\[|\\\])\s*$/
/** It stands in place of a bullet. */
const BOX = /^[☐☑]/
/** Whatever ends a paragraph. */
const STARTS = [/^\s*$/, DIVIDER, FENCE, FORMULA_LINE, HEADING, QUOTE, BULLET, NUMBER, ROW]

/** A chat's title is an h1 and its messages have h2. */
const LEVELS_LOWER = 2

/**
 * Turns a small part of Markdown into HTML. The text is escaped before anything else is looked at, so that
 * no markup of its own gets through. Given form: the items of a list within a list join the outer one.
 */
export function renderMarkdownToHtml(markdown: string): string {
  const lines = markdown.split(/\r?\n/)
  const blocks: string[] = []
  let list = ''
  let at = 0

  /** The lines from here on that pass the test; the next block begins behind them. */
  const take = (fits: (line: string) => boolean) => {
    const from = at
    while (at < lines.length && fits(lines[at])) at++
    return lines.slice(from, at)
  }
  const openList = (tag: string, first = 1) => {
    if (list === tag) return
    if (list) blocks.push(`</${list}>`)
    // Steps with code or an empty line between them are lists of their own, and count on.
    if (tag) blocks.push(first === 1 ? `<${tag}>` : `<${tag} start="${first}">`)
    list = tag
  }

  while (at < lines.length) {
    const line = lines[at]
    if (DIVIDER.test(line)) {
      openList('')
      blocks.push('<hr>')
      at++
      continue
    }
    const bullet = BULLET.exec(line)
    const numbered = NUMBER.exec(line)
    if (bullet || numbered) {
      if (bullet) openList('ul')
      else openList('ol', Number(numbered![1]))
      at++
      const more = take((next) => /^\s/.test(next) && !beginsBlock(next)).map((next) => next.trim())
      const text = paragraph([bullet?.[1] ?? numbered![2], ...more])
      blocks.push(`<li${BOX.test(text) ? ' class="check"' : ''}>${text}</li>`)
      continue
    }
    openList('')
    if (FENCE.test(line)) {
      at++
      const { length } = line.trim().match(/^`+/)![0]
      const end = new RegExp(`^\\s*\`{${length},}\\s*$`)
      blocks.push(
        codeBlock(
          line,
          take((next) => !end.test(next)),
        ),
      )
      at++
    } else if (FORMULA_LINE.test(line)) {
      at++
      const formula = [line, ...take((next) => !FORMULA_LINE.test(next)), ...lines.slice(at, at + 1)]
      blocks.push(`<p>${formulaHtml(formula.join('\n').trim())}</p>`)
      at++
    } else if (ROW.test(line) && RULE.test(lines[at + 1] ?? '')) {
      at += 2
      blocks.push(
        table(
          line,
          take((next) => ROW.test(next)),
        ),
      )
    } else if (HEADING.test(line)) {
      const [, marks, text] = HEADING.exec(line)!
      const level = Math.min(marks.length + LEVELS_LOWER, 6)
      blocks.push(`<h${level}>${inline(text)}</h${level}>`)
      at++
    } else if (QUOTE.test(line)) {
      const quoted = take((next) => QUOTE.test(next)).map((next) => next.replace(QUOTE, ''))
      blocks.push(`<blockquote>${paragraph(quoted)}</blockquote>`)
    } else if (line.trim()) {
      at++
      blocks.push(`<p>${paragraph([line, ...take((next) => !beginsBlock(next))])}</p>`)
    } else at++
  }
  openList('')
  return blocks.join('\n')
}

const beginsBlock = (line: string) => STARTS.some((start) => start.test(line))

/** Its lines end where they were ended, and run on where they were only wrapped. */
function paragraph(lines: string[]): string {
  const runsOn = wrappedLines(lines.map((line) => line.trim()))
  return lines.map((line, at) => `${at ? (runsOn[at - 1] ? ' ' : '<br>') : ''}${inline(line)}`).join('')
}

function codeBlock(fence: string, lines: string[]): string {
  const language = fence.replace(FENCE, '').trim()
  const name = language && ` class="language-${escapeHtml(language)}"`
  // Within a list the whole block is indented.
  const indent = new RegExp(`^\\s{0,${fence.indexOf('`')}}`)
  const code = lines.map((line) => line.replace(indent, ''))
  const source = code.join('\n')
  return drawingHtml(fence, source) ?? `<pre><code${name}>${escapeHtml(source)}</code></pre>`
}

/** A chart or a diagram, as the window shows it. One that cannot be drawn stays code. */
function drawingHtml(fence: string, source: string): string | undefined {
  try {
    const drawing = drawFence(fence, source, PRINT_THEME)
    if (!drawing) return
    const note = drawing.note ? `<figcaption>${escapeHtml(drawing.note)}</figcaption>` : ''
    return `<figure>${drawing.svg}${note}</figure>`
  } catch {
    return undefined
  }
}

function table(head: string, rows: string[]): string {
  const row = (line: string, tag: string) =>
    `<tr>${tableCells(line)
      .map((cell) => `<${tag}>${inline(cell).replaceAll('\n', '<br>')}</${tag}>`)
      .join('')}</tr>`
  const body = rows.map((line) => row(line, 'td')).join('')
  return `<table><thead>${row(head, 'th')}</thead><tbody>${body}</tbody></table>`
}

/** An address ends where another link begins, or each of many open links would be read to the end. */
const LINK = /\[([^[\]]+)\]\((https?:(?:(?!\]\()[^)\s])+)\)/g

/** Holds the place of code and of a formula, whose own marks mean nothing. */
const PLACE = '\u0000'
const CODE = /``[ ]?((?:[^`]|`(?!`))+?)[ ]?``|`([^`]+)`/
/** Behind a backslash a sign stands for itself, as in "\$5". */
const AS_IT_STANDS = new RegExp(String.raw`${CODE.source}|${FORMULA.source}|\\([!-/:-@[-\x60{-~])`, 'gu')

function inline(text: string): string {
  const spans: string[] = []
  const marked = text.replaceAll(PLACE, '').replace(AS_IT_STANDS, (all, long, short, sign) => {
    const code = long ?? short
    spans.push(sign ? escapeHtml(sign) : code ? `<code>${escapeHtml(code)}</code>` : formulaHtml(all))
    return PLACE
  })
  let placed = 0
  return escapeHtml(withBoxes(marked))
    .replace(/\*\*(?!\s)([^*]+)(?<!\s)\*\*/g, '<strong>$1</strong>')
    .replace(/(^|[^*])\*(?!\s)([^*\n]+)(?<!\s)\*/g, '$1<em>$2</em>')
    .replace(LINK, '<a href="$2" target="_blank" rel="noreferrer">$1</a>')
    .replaceAll(PLACE, () => spans[placed++])
}

/** Browsers draw MathML by themselves. What is no TeX stays as it stands. */
function formulaHtml(signs: string): string {
  const displayMode = /^(?:\$\$|\\\[)/.test(signs)
  try {
    return katex.renderToString(texOf(signs), { output: 'mathml', strict: false, displayMode })
  } catch {
    return escapeHtml(signs).replaceAll('\n', '<br>')
  }
}
