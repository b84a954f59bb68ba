/** The numbered lists of the studio's own documents: they go on counting, whatever is added or taken out. */
import type { DocumentSection } from '../../../common/documents.ts'
import { countNoun, cutLine } from '../../../common/text.ts'
import { isMonth } from '../../../common/written/days.ts'

interface Item {
  number: number
  depth: number
  /** Items of one list have the same. */
  form: string
  word: string
}

interface List {
  lines: string[]
  words: Set<string>
  /** Something stands between its items, as the answers to questions. */
  hasMore: boolean
}

/** The list of each numbered line, as they were before all edits; nothing where the number is a name. */
export type Lists = Map<string, List | undefined>

const ITEM = /^( *)(\d{1,2})([.)]) +(?=(\p{L}*))/u
const MAX_QUOTED = 40

/** "3. May" is a day. */
function itemOf(line: string): Item | undefined {
  const [mark, indent = '', number, sign = '', word = ''] = ITEM.exec(line) ?? []
  if (mark && !isMonth(word))
    return { number: Number(number), depth: indent.length, form: indent + sign, word }
}

/** What is further to the right begins anew below another item. */
function endInner(open: Map<string, unknown>, { depth }: Item): void {
  for (const form of open.keys()) if (form.length - 1 > depth) open.delete(form)
}

/** The list that goes on with an item, or begins with it. */
function listOf(item: Item, open: Map<string, List>): List | undefined {
  endInner(open, item)
  if (item.number === 1) open.set(item.form, { lines: [], words: new Set(), hasMore: false })
  const list = open.get(item.form)
  if (item.number === (list?.lines.length ?? 0) + 1) return list
  open.delete(item.form)
}

/** The lists that count from 1. */
export function listsIn(sections: DocumentSection[]): Lists {
  const all: List[] = []
  const lists: Lists = new Map()
  const shared = new Set<string>()
  for (const { paragraphs } of sections) {
    const open = new Map<string, List>()
    let above: List | undefined
    for (const line of paragraphs.flatMap((text) => text.split('\n')).filter(Boolean)) {
      const item = itemOf(line)
      const list = item && listOf(item, open)
      if (item) {
        if (lists.has(line)) shared.add(line)
        lists.set(line, undefined)
      }
      if (item && list) {
        if (item.number === 1) all.push(list)
        list.hasMore ||= item.number > 1 && above !== list
        list.lines.push(line)
        list.words.add(item.word)
      }
      above = list
    }
  }
  // "1. Floor" and "2. Floor" are names, and of two recipes that begin alike nobody could tell the steps apart.
  for (const list of all)
    if (list.words.size > 1 && !list.lines.some((line) => shared.has(line)))
      for (const line of list.lines) lists.set(line, list)
  return lists
}

/** An item after all edits. */
interface Placed {
  number: number
  isNew: boolean
  list?: List
}

/** Whether an item counts on from the last one of its form. */
function goesOn({ number, isNew, list }: Placed, last: Placed): boolean {
  // Others may have been taken out between the two.
  if (list && list === last.list) return true
  if (number === last.number + 1) return isNew || last.isNew
  // One was put in with the number of its neighbour.
  return number === last.number && isNew !== last.isNew && !!(isNew ? last.list : list)
}

/** Lets the lists go on counting that have changed since then, and tells so. */
export function numberAnew(sections: DocumentSection[], lists: Lists): string {
  const changed: string[] = []
  const begun = new Set<List>()
  for (const section of sections) {
    const open = new Map<string, Placed & { now: number }>()
    const numbered = (line: string): string => {
      const item = itemOf(line)
      if (!item) return line
      endInner(open, item)
      const last = open.get(item.form)
      const list = lists.get(line)
      const placed = { number: item.number, isNew: !lists.has(line), list }
      const isFirst = !!list && !begun.has(list)
      const now = last && goesOn(placed, last) ? last.now + 1 : isFirst ? 1 : item.number
      if (list) begun.add(list)
      open.set(item.form, { ...placed, now, list: placed.isNew && now > 1 ? last?.list : list })
      if (now === item.number) return line
      changed.push(line.replace(/\d+/, String(now)))
      return changed.at(-1)!
    }
    section.paragraphs = section.paragraphs.map((text) => text.split('\n').map(numbered).join('\n'))
  }
  const [first] = changed
  return first
    ? `; ${countNoun(changed.length, 'line')} numbered anew, from "${cutLine(first, MAX_QUOTED)}" on`
    : ''
}
