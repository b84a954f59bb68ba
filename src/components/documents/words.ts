import { type Cell, cellText, type DocumentSection } from '../../../common/documents.ts'

const KB = 1024
const MB = 1024 * KB

export function documentSizeText(size = 0): string {
  if (size > MB) return `${(size / MB).toFixed(1)} MB`
  return size > KB ? `${(size / KB).toFixed(1)} KB` : `${size} B`
}

/**
 * Names a paragraph by its place in its section. An edit counts through the whole document, headings included:
 * where that gives another number, the model is told this one too, or it would change the wrong paragraph.
 */
export function paragraphName(sections: DocumentSection[], section: number, place: number): string {
  const { heading } = sections[section]
  const before = sections
    .slice(0, section)
    .reduce(
      (sum, { paragraphs, count = paragraphs.length, heading }) => sum + count + (heading ? 1 : 0),
      heading ? 1 : 0,
    )
  if (!before) return `paragraph ${place}`
  return `paragraph ${place}${heading && ` under "${heading}"`} (index ${before + place})`
}

const DAY_FORMAT = /^[dmy./-]+$/
const MONEY = /^(?:"([^"]+)")?#,##0\.00(?: "([^"]+)")?$/

/** A cell as its file shows it. A formula stands for itself. */
export function shownCell(cell: Cell): string {
  const { v, f, fmt, numFmt = '' } = cell
  const text = cellText(cell)
  if (f || typeof v !== 'number') return text
  if (fmt) return DAY_FORMAT.test(numFmt) ? dayAs(numFmt, text) : text
  if (numFmt.includes('%')) return `${Number((v * 100).toFixed(2))}%`
  const [isMoney, before = '', behind = ''] = MONEY.exec(numFmt) ?? []
  if (!isMoney) return text
  const amount = v.toLocaleString(undefined, { minimumFractionDigits: 2, maximumFractionDigits: 2 })
  return `${before}${amount} ${behind}`.trim()
}

/** `day` is written in ISO 8601. */
function dayAs(format: string, day: string): string {
  const [yyyy, mm, dd] = day.split('-')
  const parts: Record<string, string> = { yyyy, mm, dd, m: String(Number(mm)), d: String(Number(dd)) }
  return format.replace(/yyyy|mm?|dd?/g, (part) => parts[part])
}
