/** A report as a page of its own. It knows headings, lists, tables and bold words; nothing in it leads anywhere. */
import { escapeHtml } from '../../common/html.ts'
import { tableCells } from '../../common/markdown.ts'
import { boldPieces } from '../../common/marked-text.ts'

const STYLE = `
:root { color-scheme: light dark; }
body { max-width: 46rem; margin: 3rem auto; padding: 0 1.25rem; font: 16px/1.6 system-ui, sans-serif; overflow-wrap: break-word; }
h1, h2, h3 { margin: 2em 0 0.5em; line-height: 1.25; }
table { width: 100%; border-collapse: collapse; font-size: 0.9em; }
td { padding: 0.4em 0.7em; border: 1px solid #8886; vertical-align: top; }
tr:first-child { font-weight: 600; }
sup { line-height: 0; }
`

const TABLE_RULE = /^[|:\-\s]+$/

/** A line's HTML, and the element that holds it together with its like. */
type Line = [html: string, within?: 'ul' | 'table']

const inline = (text: string) =>
  boldPieces(text)
    .map(({ text, isBold }) => (isBold ? `<strong>${escapeHtml(text)}</strong>` : escapeHtml(text)))
    .join('')
    .replace(/\[\d+\]/g, '<sup>$&</sup>')
    .replaceAll('\n', '<br>')

function lineOf(line: string): Line {
  if (!line) return ['']
  if (line.startsWith('|') && line.endsWith('|')) {
    const cells = tableCells(line).map((cell) => `<td>${inline(cell)}</td>`)
    return [TABLE_RULE.test(line) ? '' : `<tr>${cells.join('')}</tr>`, 'table']
  }
  const [, marks, title] = line.match(/^(#{1,6}) (.*)/) ?? []
  if (marks) return [`<h${marks.length}>${inline(title)}</h${marks.length}>`]
  if (/^[-*] /.test(line)) return [`<li>${inline(line.slice(2))}</li>`, 'ul']
  return [`<p>${inline(line)}</p>`]
}

export function markdownToHtml(markdown: string): string {
  const body: string[] = []
  let open: Line[1]
  // The empty line at the end closes what is still open.
  for (const line of [...markdown.split('\n'), '']) {
    const [html, within] = lineOf(line.trim())
    if (open && within !== open) body.push(`</${open}>`)
    if (within && within !== open) body.push(`<${within}>`)
    open = within
    if (html) body.push(html)
  }
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>Deep research report</title>
<style>${STYLE}</style>
</head>
<body>
${body.join('\n')}
</body>
</html>
`
}
