/**
 * A document's file holds every version whole, up to 12 MB of JSON for each. Parsed or written in one go it would
 * hold the core for seconds. So it is taken a sheet at a time, and earlier versions stay the bytes that they are.
 */

import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { DocumentIr, DocumentVersion, StudioDocument } from '../../common/documents.ts'
import { is, type Shape } from '../../common/shape.ts'
import { dataFile } from '../store/data-file.ts'
import { optional, wholeInForm } from '../store/form.ts'
import { ID, TEXT, TIMES } from '../store/forms.ts'
import { writeInPieces } from '../store/long-file.ts'
import type { Store } from '../store/store.ts'
import { breather } from '../system/breather.ts'

export const FOLDER = 'documents'

export interface StoredVersion extends Omit<DocumentVersion, 'ir'> {
  /** Read it by `irOf`. */
  ir: DocumentIr | Buffer
}

export interface StoredDocument extends Omit<StudioDocument, 'versions'> {
  versions: StoredVersion[]
}

/** Levels down in the file. The current sheets and slides lie as deep as the `ir` of a version. */
const VERSION_IR = 3
const VERSION_SHEET = 5
/** Characters that go to the disk together. */
const PIECE = 256 * 1024

const needed = <T>(entry: Shape<T>) => is.required(is.list(entry))
const IR = is.required(
  is.record({
    sheets: needed(is.record({ name: is.text, rows: needed(is.list(is.anything)) })),
    slides: needed(is.record({ title: is.text })),
    doc: is.required(is.record({ sections: needed(is.record({ heading: is.orNull(is.text) })) })),
  }),
)
const RECORD = {
  id: ID,
  kind: TEXT,
  title: '',
  takenOver: optional(''),
  path: optional(''),
  currentVersion: 1,
  versions: needed(is.record({ version: is.number, fileId: is.text, note: is.text })),
  ir: IR,
  ...TIMES,
}

const fileOf = (store: Store, id: string) =>
  dataFile<StudioDocument | undefined>(store, join(FOLDER, `${id}.json`), RECORD, () => undefined)

/** A document's record; nothing when there is none, or when it was damaged. */
export async function readRecord(store: Store, id: string): Promise<StoredDocument | undefined> {
  const file = fileOf(store, id)
  try {
    const { frame: record, cut } = await cutAt<StoredDocument>(VERSION_IR, await readFile(file.path))
    for (const version of record.versions) version.ir = cut(version.ir)
    await fillIn(record.ir, cut)
    if (wholeInForm(RECORD, record)) return record
  } catch {}
  // The file is missing, damaged, or was laid out anew by hand.
  return file.read()
}

export async function irOf({ ir }: StoredVersion): Promise<DocumentIr> {
  if (!Buffer.isBuffer(ir)) return ir
  const { frame, cut } = await cutAt<DocumentIr>(VERSION_SHEET, ir)
  await fillIn(frame, cut)
  return frame
}

/** The same record must not be written twice at once. */
export const writeRecord = (store: Store, record: StoredDocument) =>
  writeInPieces(fileOf(store, record.id).path, inPieces(record))

/** The whole record as JSON, unparsed. */
export const recordBytes = (store: Store, id: string) => readFile(fileOf(store, id).path)

type Cut = (placeholder: unknown) => Buffer

/**
 * Parses all but the records that lie so many levels down: `cut` gives their bytes for what stands in their place.
 * The indentation shows where they begin and end, since no text in JSON holds a line break.
 */
async function cutAt<T>(depth: number, json: Buffer): Promise<{ frame: T; cut: Cut }> {
  const opening = `{${newLine(depth + 1)}"`
  const closing = `${newLine(depth)}}`
  const breathe = breather()
  const cuts: Buffer[] = []
  let frame = ''
  let at = 0
  for (let start = json.indexOf(opening); start >= 0; start = json.indexOf(opening, at)) {
    const end = json.indexOf(closing, start)
    if (end < 0) throw new Error('A record does not end.')
    frame += json.toString('utf8', at, start) + cuts.length
    at = end + closing.length
    cuts.push(json.subarray(start, at))
    await breathe()
  }
  const cut: Cut = (placeholder) => {
    if (typeof placeholder !== 'number') throw new Error('A record is not where it should be.')
    return cuts[placeholder]
  }
  return { frame: JSON.parse(frame + json.toString('utf8', at)), cut }
}

async function fillIn({ sheets, slides }: DocumentIr, cut: Cut): Promise<void> {
  const breathe = breather()
  for (const list of [sheets, slides]) {
    for (const [i, placeholder] of list.entries()) {
      list[i] = JSON.parse(cut(placeholder).toString())
      await breathe()
    }
  }
}

function* inPieces(record: StoredDocument) {
  let text = ''
  for (const token of tokens(record, 0)) {
    const isText = typeof token === 'string'
    if (isText) text += token
    if (isText && text.length < PIECE) continue
    yield text
    text = ''
    if (!isText) yield token
  }
  yield text
}

/** Pieces that together are what `JSON.stringify` writes with an indentation of one space. */
function* tokens(value: unknown, depth: number): Generator<string | Buffer> {
  if (Buffer.isBuffer(value)) return yield value
  const entries = depth < VERSION_SHEET && typeof value === 'object' ? Object.entries(value ?? {}) : []
  const fields = entries.filter(([, field]) => field !== undefined)
  if (!fields.length) return yield JSON.stringify(value, null, 1).replaceAll('\n', newLine(depth))
  const isList = Array.isArray(value)
  const [opening, closing] = isList ? '[]' : '{}'
  for (const [i, [name, field]] of fields.entries()) {
    yield (i ? ',' : opening) + newLine(depth + 1) + (isList ? '' : `${JSON.stringify(name)}: `)
    yield* tokens(field, depth + 1)
  }
  yield newLine(depth) + closing
}

const newLine = (depth: number) => `\n${' '.repeat(depth)}`
