import { createReadStream, createWriteStream, existsSync } from 'node:fs'
import { open, readFile, rename, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { notFound } from '../../common/errors.ts'
import {
  extensionOf,
  type FileKind,
  type FileMeta,
  guessMime,
  mimeKind,
  type Provenance,
} from '../../common/files.ts'
import { uid } from '../../common/ids.ts'
import { errorText } from '../../common/text.ts'
import { OFFICE_TEXT, PDF_TEXT } from '../documents/reader-tasks.ts'
import type { Store } from '../store/store.ts'
import { readInWorker } from '../system/reader.ts'
import { TEXT_EXT } from './text-extensions.ts'

/** A file that already lies in the data folder: it is moved into place, not read and written again. */
interface ArrivedFile {
  path: string
}

/** Long reports of a thousand pages take their time. */
const READING_MS = 120_000
const BINARY_SAMPLE = 4096
const MAX_TEXT_ZEROS = 2
/** Browsers call every file with one of these extensions a video; most are TypeScript. */
const CODE_OR_VIDEO = ['ts', 'mts']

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
  if (content instanceof Uint8Array) await writeFile(path, content)
  else await rename(content.path, path)

  const { size } = await stat(path)
  const meta: FileMeta = { id, ...describe(name, mime, await firstBytes(path)), size, createdAt: Date.now() }
  if (owner) meta.owner = owner
  if (ai || /^ai-/i.test(name)) meta.ai = ai ?? { madeBy: 'AI', madeAt: new Date().toISOString() }
  try {
    const chars = await extractText(path, meta)
    if (chars !== undefined) meta.chars = chars
  } catch (error) {
    await rm(`${path}.txt`, { force: true })
    meta.extractError = errorText(error)
  }
  store.saveFileMeta(meta)
  return meta
}

/** An upload of a private chat: record and bytes stay in memory, and nothing is taken out of it. */
export function savePrivateUpload(
  store: Store,
  name: string,
  mime: string | undefined,
  bytes: Uint8Array,
  owner?: string,
): FileMeta {
  const buffer = Buffer.from(bytes)
  const meta: FileMeta = {
    id: uid('f_'),
    ...describe(name, mime, buffer.subarray(0, BINARY_SAMPLE)),
    size: buffer.length,
    createdAt: Date.now(),
    private: true,
  }
  if (owner) meta.owner = owner
  if (meta.kind === 'text') meta.chars = buffer.toString('utf8').length
  return store.addPrivateFile(meta, buffer)
}

/** The content of an upload, from the disk or, for a private chat, from memory. */
export const uploadBytes = async (store: Store, id: string): Promise<Uint8Array> =>
  store.getPrivateFile(id)?.buffer ?? readFile(store.filePath(id))

/** The text of an upload, if it has any. */
export async function readAttachmentText(store: Store, id: string): Promise<string | undefined> {
  const held = store.getPrivateFile(id)
  if (held) return held.meta.kind === 'text' ? Buffer.from(held.buffer).toString('utf8') : undefined
  return readFile(`${store.filePath(id)}.txt`, 'utf8').catch(() => undefined)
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

export const isImageFile = (meta: FileMeta) => meta.kind === 'image' && meta.mime.startsWith('image/')
export const sheetCachePath = (store: Store, id: string) => join(store.filesDir, `${id}.sheet.json`)

function describe(name: string, givenMime: string | undefined, head: Buffer) {
  const extension = extensionOf(name)
  const looksBinary = head.filter((byte) => byte === 0).length > MAX_TEXT_ZEROS
  const given = CODE_OR_VIDEO.includes(extension) && !looksBinary ? 'text/plain' : givenMime
  const mime = given && given !== 'application/octet-stream' ? given : guessMime(name)
  const kind: FileKind = mimeKind(mime, name)
  const binary = kind === 'text' && looksBinary && !mime.startsWith('text/') && !TEXT_EXT.has(extension)
  return { name, mime, kind: binary ? 'binary' : kind } satisfies Partial<FileMeta>
}

async function firstBytes(path: string): Promise<Buffer> {
  const file = await open(path)
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(BINARY_SAMPLE), 0, BINARY_SAMPLE, 0)
    return buffer.subarray(0, bytesRead)
  } finally {
    await file.close()
  }
}

/** Writes the text beside the bytes and gives its length; nothing when the file has none. */
async function extractText(path: string, { name, kind }: FileMeta): Promise<number | undefined> {
  const text = (await officeText(path, name, kind)) ?? (kind === 'pdf' ? await pdfText(path) : undefined)
  if (text !== undefined) {
    await writeFile(`${path}.txt`, text)
    return text.length
  }
  if (kind === 'text') return copyText(path, `${path}.txt`)
}

async function officeText(path: string, name: string, kind: FileKind): Promise<string | undefined> {
  const extension = extensionOf(name)
  if (extension !== 'docx' && extension !== 'xlsx' && extension !== 'pptx') return
  try {
    return await readInWorker(OFFICE_TEXT, { path, kind: extension }, { timeoutMs: READING_MS })
  } catch (error) {
    // What merely bears the name of a workbook may still be plain text.
    if (kind === 'docx') throw error
  }
}

async function pdfText(path: string): Promise<string> {
  const pages = await readInWorker(PDF_TEXT, path, { timeoutMs: READING_MS })
  // A scan has pages and no text: models are told so instead of getting bare page numbers.
  if (!pages.some((page) => page.trim())) return ''
  return pages.map((page, i) => `--- page ${i + 1} ---\n${page}`).join('\n\n')
}

async function copyText(from: string, to: string): Promise<number> {
  let chars = 0
  await pipeline(
    createReadStream(from, 'utf8'),
    async function* (texts: AsyncIterable<string>) {
      for await (const text of texts) {
        chars += text.length
        yield text
      }
    },
    createWriteStream(to),
  )
  return chars
}
