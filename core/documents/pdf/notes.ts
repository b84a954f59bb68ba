/** What somebody added to a finished PDF: values of a form, text boxes, comments. */
import type { Piece } from './lines.ts'

/** What the PDF library hands over of an annotation, as far as it concerns us. */
interface Annotation {
  subtype: string
  rect: number[]
  annotationFlags?: number
  contentsObj?: { str: string }
  titleObj?: { str: string }
  fieldType?: string
  fieldValue?: string | string[] | null
  /** The lines in which the field shows it. */
  textContent?: string[]
  password?: boolean
  checkBox?: boolean
  radioButton?: boolean
  /** The value of a form that ticks this box, or this circle. */
  exportValue?: string
  buttonValue?: string | null
  options?: { exportValue: string; displayValue: string }[]
}

const HIDDEN = 2
const NOT_SHOWN = 32
/** Kinds of annotations whose content is no comment. */
const NO_COMMENTS = ['Widget', 'FreeText', 'Link', 'Popup', 'FileAttachment']
/** From the lower edge of a letter to its middle, as a part of its size. */
const MIDDLE = 0.3

const isShown = ({ annotationFlags = 0 }: Annotation) => !(annotationFlags & (HIDDEN | NOT_SHOWN))

const written = (annotation: Annotation) => annotation.contentsObj?.str.trim().replace(/[\r\n]+/g, '\n') ?? ''

export const commentsOf = (annotations: Annotation[]): string[] =>
  annotations
    .filter((one) => isShown(one) && !NO_COMMENTS.includes(one.subtype) && written(one))
    .map((one) => `Comment${one.titleObj?.str ? ` (${one.titleObj.str})` : ''}: ${written(one)}`)

/** Puts what was typed or ticked where it stands on the page. */
export function fillIn(lines: Piece[][], annotations: Annotation[]): Piece[][] {
  const filled = lines.map((line) => [...line])
  for (const annotation of annotations.filter(isShown)) {
    const text = annotation.subtype === 'FreeText' ? written(annotation) : filledIn(annotation)
    if (!text) continue
    const [left, bottom, right, top] = annotation.rect
    const middle = (bottom + top) / 2
    const beside = filled
      .filter(([{ direction, line, size }]) => {
        const reach = Math.max(top - bottom, size) / 2
        return !direction && Math.abs(line + MIDDLE * size - middle) < reach
      })
      .sort((one, other) => distance(one, left, right) - distance(other, left, right))
    const size = beside[0]?.[0].size ?? top - bottom
    const piece = { text, direction: 0, line: middle - MIDDLE * size, start: left, end: right, size }
    if (beside.length) beside[0].push(piece)
    else filled.splice(placeBelow(filled, middle), 0, [piece])
  }
  return filled
}

/** Right behind the line that stands next above: files store the parts of a page in any order. */
function placeBelow(lines: Piece[][], height: number): number {
  const gaps = lines.map(([{ line }]) => (line > height ? line - height : Infinity))
  const least = Math.min(...gaps)
  return Number.isFinite(least) ? gaps.lastIndexOf(least) + 1 : 0
}

/** How far a line ends before a field, or begins behind it. */
const distance = (line: Piece[], left: number, right: number) =>
  Math.min(...line.map(({ start, end }) => Math.max(left - end, start - right, 0)))

function filledIn(field: Annotation): string {
  const { fieldType, fieldValue, checkBox, radioButton, options = [] } = field
  if (checkBox) return fieldValue === field.exportValue ? '[x]' : '[ ]'
  if (radioButton) return fieldValue === field.buttonValue ? '(x)' : '( )'
  if ((fieldType !== 'Tx' && fieldType !== 'Ch') || field.password) return ''
  const value = [fieldValue ?? []]
    .flat()
    .map((value) => options.find(({ exportValue }) => exportValue === value)?.displayValue ?? value)
    .join(', ')
    .trim()
  // "232,324.00" is stored as 232324, and a long answer with its formats elsewhere.
  const shown = field.textContent?.join('\n').trim() ?? ''
  return letters(shown) > letters(value) ? shown : value
}

const letters = (text: string) => text.replace(/\s+/g, '').length
