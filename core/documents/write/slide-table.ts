/** A table on a slide. Lengths are EMU. */
import { withoutBoldMarks } from '../../../common/marked-text.ts'
import { INK, NAMESPACES } from './package.ts'
import { type Box, fitsInto, solidFill, textParagraph } from './shapes.ts'
import { shareWidth } from './word-columns.ts'
import { type Table, tableColumns } from './word-table.ts'

const SIZES = [20, 18, 16, 14, 12, 10]
const EMU_PER_POINT = 12_700
/** In sizes of the text, with the room around it. */
const ROW = 2

export function slideTable(id: number, table: Table, box: Box): string {
  const { rows, hasNames, columns } = tableColumns(table)
  const { widths } = shareWidth(columns)
  const total = widths.reduce((sum, width) => sum + width, 0)
  const inEmu = widths.map((width) => Math.round((width * box.width) / total))
  const height = Math.floor(box.height / rows.length)
  const isRoomy = (size: number) =>
    size * ROW * EMU_PER_POINT <= height &&
    rows.every((_, row) =>
      columns.every(({ cells }, column) =>
        fitsInto([cells[row]], { ...box, width: inEmu[column], height }, size),
      ),
    )
  const size = SIZES.find(isRoomy) ?? SIZES[SIZES.length - 1]
  const line = (side: string) => `<a:${side} w="9525">${solidFill(INK.accent)}</a:${side}>`
  const written = rows.map((_, row) => {
    const isName = hasNames && !row
    const cells = columns.map(({ cells, side }) => {
      const text = isName ? withoutBoldMarks(cells[row]) : cells[row]
      const look = { size, bold: isName, color: INK.text, side }
      const fill = isName ? solidFill(INK.tint) : '<a:noFill/>'
      return `<a:tc><a:txBody><a:bodyPr/><a:lstStyle/>${textParagraph(text, look)}</a:txBody><a:tcPr anchor="ctr">${line('lnB')}${fill}</a:tcPr></a:tc>`
    })
    return `<a:tr h="${Math.min(height, Math.round(size * ROW * EMU_PER_POINT))}">${cells.join('')}</a:tr>`
  })
  return (
    `<p:graphicFrame><p:nvGraphicFramePr><p:cNvPr id="${id}" name="Table"/><p:cNvGraphicFramePr><a:graphicFrameLocks noGrp="1"/></p:cNvGraphicFramePr><p:nvPr/></p:nvGraphicFramePr>` +
    `<p:xfrm><a:off x="${box.x}" y="${box.y}"/><a:ext cx="${box.width}" cy="${box.height}"/></p:xfrm>` +
    `<a:graphic><a:graphicData uri="${NAMESPACES.drawing.replace('main', 'table')}"><a:tbl><a:tblPr firstRow="1"/>` +
    `<a:tblGrid>${inEmu.map((width) => `<a:gridCol w="${width}"/>`).join('')}</a:tblGrid>${written.join('')}</a:tbl></a:graphicData></a:graphic></p:graphicFrame>`
  )
}
