import { isFlowchart, readDiagramText } from '../../../common/diagrams/diagram-text.ts'
import { parseFlowchart } from '../../../common/diagrams/flowchart.ts'
import { renderFlowchartSvg } from './flowchart/render-flowchart.ts'
import { parseSequence } from './sequence/parse-sequence.ts'
import { renderSequenceSvg } from './sequence/render-sequence.ts'
import { ANSWER_WIDTH, type Drawing, drawing, element, text } from './svg.ts'
import type { SvgTheme } from './themes.ts'
import { cutToFit } from './wrap.ts'

const LIST = { width: 640, margin: 20, padding: 16, top: 14, row: 30, step: 38, lines: 24, size: 13 }

/** Moves closer together where that helps to fit the `room`. Throws when there is nothing to draw, or too much. */
export function renderDiagramSvg(source: string, theme: SvgTheme, room = ANSWER_WIDTH): Drawing {
  const { word, lines, title } = readDiagramText(source)
  if (isFlowchart(word)) return renderFlowchartSvg(parseFlowchart(source), title || 'Diagram', theme, room)
  if (word === 'sequenceDiagram')
    return renderSequenceSvg(parseSequence(lines), title || 'Sequence diagram', theme, room)
  return renderLineListSvg(lines, theme)
}

/** The kinds that have no drawing of their own. */
function renderLineListSvg(lines: string[], theme: SvgTheme): Drawing {
  if (!lines.length) throw new Error('diagram is empty')
  const { width, margin, padding, top, row, step, size } = LIST
  const shown = lines.slice(0, LIST.lines)
  const height = 30 + shown.length * step
  const box = { x: margin, width: width - 2 * margin, height: row, rx: 8 }
  const rows = shown.flatMap((line, index) => {
    const y = top + index * step
    const words = cutToFit(line, box.width - 2 * padding, size, theme)
    return [
      element('rect', { ...box, y, fill: theme.panel, stroke: theme.line }),
      text(words, [margin + padding, y + 20], size, theme.fg, { 'text-anchor': 'start' }),
    ]
  })
  const missing = lines.length - shown.length
  if (missing) rows.push(text(`… and ${missing} more`, [width / 2, height - 7], 12, theme.muted))
  return drawing({ title: 'Diagram', name: 'Diagram', desc: lines[0], width, height }, theme, rows)
}
