import { safeJson } from '../../common/json.ts'
import { isRecord, itemsOf } from '../../common/records.ts'
import { type PageDocument, parsePage } from './dom.ts'

const CONTROLS = /[\0-\x1f]+/g
const LINE_END = /<(br|\/p|\/li|\/div)\b[^>]*>/gi

/** The records in which a page describes itself for search engines, each before those within it. */
export function* linkedData(document: PageDocument): Generator<Record<string, unknown>> {
  for (const { textContent } of document.querySelectorAll('script[type="application/ld+json"]'))
    yield* recordsIn(safeJson(textContent.replace(CONTROLS, ' '), null))
}

/** A record and those within it, or those of them to which `towards` leads. */
export function* recordsIn(
  value: unknown,
  towards: (record: Record<string, unknown>) => unknown[] = Object.values,
): Generator<Record<string, unknown>> {
  // It grows while it is walked.
  const found = [value]
  for (const value of found) {
    if (isRecord(value)) yield value
    for (const inner of isRecord(value) ? towards(value) : itemsOf(value)) found.push(inner)
  }
}

/** Such texts may hold HTML. */
export const withoutHtml = (text: string): string => parsePage(text.replace(LINE_END, '\n')).body.textContent
