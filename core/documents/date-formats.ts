import { readXml } from './xml.ts'

/** The built-in number formats that show a day; 27 to 36 are those of East Asia. */
const BUILT_IN = [14, 15, 16, 17, 22, 27, 28, 29, 30, 31, 34, 35, 36]

/** Whether a number format shows a day, as "dd/mm/yyyy" does and "hh:mm" or `0 "days"` do not. */
export const isDateFormat = (code: string) => /dd|yy|d\W+m|m\W+[dy]/i.test(code.replace(LITERAL, ' '))

const LITERAL = /"[^"]*"|\[[^\][]*\]|\\./g

/** The numbers of a workbook's cell styles that show a number as a day. */
export function dateStyles(xml: Buffer | undefined): Set<number> {
  const formats = new Set(BUILT_IN)
  const styles = new Set<number>()
  let style = 0
  readXml(xml, {
    open: (element, { numFmtId, formatCode = '' }, around) => {
      if (element === 'numFmt' && isDateFormat(formatCode)) formats.add(Number(numFmtId))
      if (element !== 'xf' || around.at(-2) !== 'cellXfs') return
      if (formats.has(Number(numFmtId))) styles.add(style)
      style++
    },
  })
  return styles
}
