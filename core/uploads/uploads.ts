import { createReadStream, createWriteStream, existsSync } from 'node:fs'
import { open, readFile, rename, rm, stat, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { errorText, notFound } from '../../common/errors.ts'
import type { FileMeta, Provenance } from '../../common/files.ts'
import { isId, uid } from '../../common/ids.ts'
import { truncate } from '../../common/text.ts'
import { isMail } from '../documents/mail-text.ts'
import { mayHaveOfficeText } from '../documents/office-kind.ts'
import { numberPages } from '../documents/pdf-text.ts'
import { readMail } from '../documents/read-mail.ts'
import { OFFICE_TEXT, PDF_TEXT } from '../documents/reader-tasks.ts'
import type { Store } from '../store/store.ts'
import { readInWorker } from '../system/reader.ts'
import { decodeText, lostLetters, markedEncoding, ownOlderEncoding } from '../system/text-bytes.ts'
import { describeFile, HEAD, hasPdfEnd, headOf } from './file-kind.ts'
import { copyPath, pictureCopy, UNSEEN_PICTURE } from './pictures.ts'

/** A file that already lies in the data folder: it is moved into place, not read and written again. */
interface ArrivedFile {
  path: string
}

const CUT_PDF = 'The end of this PDF is missing, so models get only its text. Save or download it again.'

/** Long reports of a thousand pages take their time. */
const READING_MS = 120_000
/** Of one character, at most. */
const UTF8_BYTES = 3

/** Stores a file that enters the system and takes its text out once. A file that cannot be read is stored too. */
export async function saveUpload(
  store: Store,
  name: string,
  mime: string | undefined,
  content: Uint8Array | ArrivedFile,
  owner?: string | null,
  ai?: Provenance,
): Promise<FileMeta> {
  const id = uid('f_')
  const path = store.filePath(id)
  try {
    if (content instanceof Uint8Array) await writeFile(path, content)
    else await rename(content.path, path)

    const { size } = await stat(path)
    const head = await headOf(path)
    const meta: FileMeta = { id, ...describeFile(name, mime, head), size, createdAt: Date.now() }
    if (owner) meta.owner = owner
    if (ai || /^ai-/i.test(name)) meta.ai = ai ?? { madeBy: 'AI', madeAt: new Date().toISOString() }
    await keepText(path, meta, head)
    await lookAt(store, meta)
    store.saveFileMeta(meta)
    return meta
  } catch (error) {
    // Half a file that nobody knows of would keep a full disk full.
    for (const part of [path, textPath(path), copyPath(path)]) await rm(part, { force: true })
    throw error
  }
}

const textPath = (path: string) => `${path}.txt`

async function keepText(path: string, meta: FileMeta, head: Uint8Array): Promise<void> {
  try {
    const text = await documentText(path, meta, head)
    if (text !== undefined) await writeFile(textPath(path), text)
    if (text !== undefined) meta.chars = text.length
    else if (meta.kind === 'text') meta.chars = await copyText(path, textPath(path), head)
  } catch (error) {
    await rm(textPath(path), { force: true })
    meta.extractError = errorText(error)
  }
}

/** An upload of a private chat: record, bytes and text stay in memory. */
export async function savePrivateUpload(
  store: Store,
  name: string,
  mime: string | undefined,
  bytes: Uint8Array,
  owner?: string,
): Promise<FileMeta> {
  const buffer = Buffer.from(bytes)
  const head = buffer.subarray(0, HEAD)
  const meta: FileMeta = {
    id: uid('f_'),
    ...describeFile(name, mime, head),
    size: buffer.length,
    createdAt: Date.now(),
    private: true,
  }
  if (owner) meta.owner = owner
  let text: string | undefined
  try {
    text = await documentText(buffer, meta, head)
    if (text === undefined && meta.kind === 'text') text = decodeText(buffer)
    if (text !== undefined) meta.chars = text.length
  } catch (error) {
    meta.extractError = errorText(error)
  }
  store.addPrivateFile(meta, buffer, text)
  await lookAt(store, meta)
  return meta
}

/** The content of an upload, from the disk or, for a private chat, from memory. */
export const uploadBytes = async (store: Store, id: string): Promise<Uint8Array> =>
  store.getPrivateFile(id)?.buffer ?? readFile(store.filePath(id))

/** The text of an upload, if it has any. */
export async function readAttachmentText(store: Store, id: string): Promise<string | undefined> {
  const held = store.getPrivateFile(id)
  return held ? held.text : readFile(textPath(store.filePath(id)), 'utf8').catch(() => undefined)
}

/** At most so many characters of it, from both ends: a log may be larger than the memory, and goes into each request. */
export async function shortAttachmentText(
  store: Store,
  id: string,
  most: number,
): Promise<string | undefined> {
  const size = most * UTF8_BYTES
  await using file = store.getPrivateFile(id)
    ? undefined
    : await open(textPath(store.filePath(id))).catch(() => undefined)
  const end = file ? (await file.stat()).size - size : 0
  if (!file || end <= size) {
    const text = await readAttachmentText(store, id)
    return text && truncate(text, most)
  }
  const pieces = [0, end].map((at) => file.read(Buffer.alloc(size), 0, size, at))
  const ends = (await Promise.all(pieces)).map(({ buffer }) => buffer.toString()).join('')
  return truncate(ends, most, (store.fileMeta(id)?.chars ?? 0) - ends.length)
}

/** The host may use every file, a web user only their own and those without an owner. */
export function canUseFile(meta: FileMeta | undefined | null, owner?: string | null): meta is FileMeta {
  return !!meta && (!owner || !meta.owner || meta.owner === owner)
}

export function assertCanUseFile(meta: FileMeta | undefined | null, owner?: string | null): FileMeta {
  if (!canUseFile(meta, owner)) throw notFound()
  return meta
}

/** An upload that other programs can open; private ones lie nowhere. */
export function fileOnDisk(store: Store, id: string): { meta: FileMeta; path: string } | undefined {
  const meta = store.fileMeta(id)
  if (!meta || meta.private) return
  const path = store.filePath(id)
  return existsSync(path) ? { meta, path } : undefined
}

/** The upload that lies at that path: models are told the paths of some. */
export function uploadAt(store: Store, path: string): FileMeta | undefined {
  const id = basename(path)
  return isId(id) && store.filePath(id) === path ? store.fileMeta(id) : undefined
}

export const isImageFile = (meta: FileMeta) => meta.kind === 'image' && meta.mime.startsWith('image/')
export const sheetCachePath = (store: Store, id: string) => join(store.filesDir, `${id}.sheet.json`)

/** Makes the copy that models will see, so that the person learns at once when there can be none. */
async function lookAt(store: Store, meta: FileMeta): Promise<void> {
  if (meta.kind === 'image' && !(await pictureCopy(store, meta.id))) meta.extractError = UNSEEN_PICTURE
}

/** The text of an Office file, a PDF or a mail, given as its path or its bytes. Whatever the name says, the content decides. */
async function documentText(
  source: string | Uint8Array,
  meta: FileMeta,
  head: Uint8Array,
): Promise<string | undefined> {
  if (meta.kind === 'pdf') {
    const text = await pdfText(source)
    if (!(await hasPdfEnd(source))) meta.extractError = CUT_PDF
    return text
  }
  if (meta.kind === 'text' && isMail(head)) return readMail(source, { timeoutMs: READING_MS })
  const office =
    mayHaveOfficeText(head) && (await readInWorker(OFFICE_TEXT, source, { timeoutMs: READING_MS }))
  if (!office) return
  if (office.kind === 'docx') meta.kind = 'docx'
  return `${office.summary}\n\n${office.text}`
}

async function pdfText(source: string | Uint8Array): Promise<string> {
  const pages = await readInWorker(PDF_TEXT, source, { timeoutMs: READING_MS })
  // A scan has pages and no text: models are told so instead of getting bare page numbers.
  return pages.some((page) => page.trim()) ? numberPages(pages) : ''
}

/** Logs can be too large for the memory: the text is written piece by piece, and anew when it is no UTF-8. */
async function copyText(from: string, to: string, head: Uint8Array): Promise<number> {
  const marked = markedEncoding(head)
  const { chars, lost } = await copyDecoded(from, to, marked)
  return marked || lost <= 0 ? chars : (await copyDecoded(from, to, ownOlderEncoding())).chars
}

async function copyDecoded(from: string, to: string, encoding?: string) {
  const decoder = new TextDecoder(encoding)
  let chars = 0
  let lost = 0
  const take = (text: string) => {
    chars += text.length
    lost += lostLetters(text)
    return text
  }
  await pipeline(
    createReadStream(from),
    async function* (pieces: AsyncIterable<Buffer>) {
      for await (const piece of pieces) yield take(decoder.decode(piece, { stream: true }))
      yield take(decoder.decode())
    },
    createWriteStream(to),
  )
  return { chars, lost }
}
