/** A table on a slide. Lengths are EMU. */
import { withoutBoldMarks } from '../../../common/marked-text.ts'
import { sum } from '../../../common/numbers.ts'
import { INK, NAMESPACES } from './package.ts'
import { type Box, EMU_PER_POINT, heightOf, solidFill, textParagraph } from './shapes.ts'
import { shareWidth } from './word-columns.ts'
import { type Table, tableColumns } from './word-table.ts'

const SIZES = [20, 18, 16, 14, 12, 10]
/** In sizes of its text, with the room around it. */
const ROW_HEIGHT = 2 * EMU_PER_POINT

const LINE = `<a:lnB w="9525">${solidFill(INK.accent)}</a:lnB>`

/** How a table looks: its settings, the colour of its text, and the ground of its cells. */
const OWN_LOOKS = {
  settings: '<a:tblPr firstRow="1"/>',
  color: INK.text,
  head: LINE + solidFill(INK.tint),
  body: `${LINE}<a:noFill/>`,
}
/** In the colours of the presentation that it stands in, as programs make a new one. */
export const THEME_LOOKS: Partial<typeof OWN_LOOKS> = {
  settings:
    '<a:tblPr firstRow="1" bandRow="1"><a:tableStyleId>{5C22544A-7EE6-4342-B048-85BDC9FD1C3A}</a:tableStyleId></a:tblPr>',
}

/** As large as there is room for. Its rows grow with their texts. */
function layoutOf(table: Table, box: Box) {
  const { rows, hasNames, columns } = tableColumns(table)
  const shares = shareWidth(columns).widths
  const widths = shares.map((share) => Math.round((share * box.width) / sum(shares)))
  const heights = (size: number) =>
    rows.map((_, row) =>
      Math.max(size * ROW_HEIGHT, ...columns.map(({ cells }, i) => heightOf([cells[row]], widths[i], size))),
    )
  const size = SIZES.find((size) => sum(heights(size)) <= box.height) ?? SIZES[SIZES.length - 1]
  return { rows, hasNames, columns, widths, size, height: sum(heights(size)) }
}

export const tableHeight = (table: Table, box: Box): number => layoutOf(table, box).height

export function slideTable(
  id: number,
  table: Table,
  box: Box,
  looks: Partial<typeof OWN_LOOKS> = OWN_LOOKS,
): string {
  const { settings, color, head = '', body = '' } = looks
  const { rows, hasNames, columns, widths, size } = layoutOf(table, box)
  const written = rows.map((_, row) => {
    const isName = hasNames && !row
    const cells = columns.map(({ cells, side }) => {
      const text = isName ? withoutBoldMarks(cells[row]) : cells[row]
      const paragraph = textParagraph(text, { size, bold: isName, color, side })
      return `<a:tc><a:txBody><a:bodyPr/><a:lstStyle/>${paragraph}</a:txBody><a:tcPr anchor="ctr">${isName ? head : body}</a:tcPr></a:tc>`
    })
    return `<a:tr h="${size * ROW_HEIGHT}">${cells.join('')}</a:tr>`
  })
  const grid = widths.map((width) => `<a:gridCol w="${width}"/>`).join('')
  return frame(id, box, `<a:tbl>${settings}<a:tblGrid>${grid}</a:tblGrid>${written.join('')}</a:tbl>`)
}

const frame = (id: number, { x, y, width, height }: Box, table: string) =>
  `<p:graphicFrame><p:nvGraphicFramePr><p:cNvPr id="${id}" name="Table"/><p:cNvGraphicFramePr><a:graphicFrameLocks noGrp="1"/></p:cNvGraphicFramePr><p:nvPr/></p:nvGraphicFramePr>` +
  `<p:xfrm><a:off x="${x}" y="${y}"/><a:ext cx="${width}" cy="${height}"/></p:xfrm>` +
  `<a:graphic><a:graphicData uri="${NAMESPACES.table}">${table}</a:graphicData></a:graphic></p:graphicFrame>`
