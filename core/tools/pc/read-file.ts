import type { FileMeta } from '../../../common/files.ts'
import { isId } from '../../../common/ids.ts'
import type { Tool, ToolArgs, ToolContext, ToolResult } from '../../../common/tools.ts'
import { isMail } from '../../documents/mail-text.ts'
import { mayHaveOfficeText } from '../../documents/office-kind.ts'
import { readMail } from '../../documents/read-mail.ts'
import { existingFile } from '../../pc/existing-file.ts'
import { openableFile } from '../../pc/openable-file.ts'
import { FILE_LINES } from '../../pc/reader-tasks.ts'
import type { Store } from '../../store/store.ts'
import { IS_WIN } from '../../system/platform.ts'
import { readInWorker } from '../../system/reader.ts'
import { describeFile, headOf } from '../../uploads/file-kind.ts'
import { COPY_MIME, pictureCopy, UNSEEN_PICTURE } from '../../uploads/pictures.ts'
import { PICTURE_COPY } from '../../uploads/reader-tasks.ts'
import { canUseFile, readAttachmentText, uploadAt } from '../../uploads/uploads.ts'
import { fields, textArgument, whole, wholeArgument } from '../arguments.ts'
import { attachedId, messageNamed } from '../attached-file.ts'
import { fileIdOf } from '../named-document.ts'
import { documentPart, pdfPart, readOffice, readPdf, type Wanted } from './read-document.ts'

const DEFAULT_LINES = 2000
/** Characters. */
const LONGEST_TEXT = 50_000_000

const IN_PIECES = IS_WIN ? 'Get-Content -TotalCount / -Tail' : 'head, tail or sed -n'

interface Reading {
  path: string
  size: number
  wanted: Wanted
  signal: AbortSignal
}

async function readPicture({ path, size, signal }: Reading): Promise<ToolResult> {
  const copy = await readInWorker(PICTURE_COPY, path, { signal }).catch(() => undefined)
  if (!copy) throw new Error(UNSEEN_PICTURE)
  return { text: `Image ${path} (${size} bytes)`, images: [{ mime: COPY_MIME, data: copy.whole }] }
}

/** An upload was read when it came in. */
async function pdfPages(store: Store, { path, signal }: Pick<Reading, 'path' | 'signal'>): Promise<string> {
  const upload = uploadAt(store, path)
  const known = upload && (await readAttachmentText(store, upload.id))
  return known ?? readPdf(path, signal)
}

/** Nothing when no Office program has made the file. */
async function readOfficeFile({ path, wanted, signal }: Reading): Promise<string | undefined> {
  const read = await readOffice(path, signal)
  return read && documentPart(`${read.kind.toUpperCase()} ${path}`, read.text, wanted)
}

/** All that a PDF, an Office file or a mail says; nothing of any other file. */
export async function documentText(store: Store, path: string, signal: AbortSignal) {
  const head = await headOf(path)
  if (describeFile(path, undefined, head).kind === 'pdf') return pdfPages(store, { path, signal })
  if (isMail(head)) return readMail(path, { signal })
  if (mayHaveOfficeText(head)) return (await readOffice(path, signal))?.text
}

export const LONG_MESSAGE = 'The long message'

/** Nothing when no message of the chat is meant. The person's own words are no source. */
export function readMessage(id: unknown, args: ToolArgs, ctx: ToolContext): ToolResult | undefined {
  const said = messageNamed(id, ctx)
  if (said) return { text: documentPart(LONG_MESSAGE, said, wantedOf(args)), meta: { sources: [] } }
}

/** An upload that lies nowhere, or is read for somebody who must not learn where. */
export async function readUpload(store: Store, upload: FileMeta, args: ToolArgs): Promise<ToolResult> {
  const { id, name, kind } = upload
  const meta = asSource(upload)
  if (kind === 'image') {
    const copy = await pictureCopy(store, id)
    if (!copy) throw new Error(UNSEEN_PICTURE)
    return { text: `Image ${name}`, images: [{ mime: COPY_MIME, data: copy.whole }], meta }
  }
  const text = await uploadText(store, upload)
  const part = kind === 'pdf' ? pdfPart : documentPart
  return { text: part(name, text, wantedOf(args)), meta }
}

export async function uploadText(store: Store, { id, name, chars = 0 }: FileMeta): Promise<string> {
  if (chars > LONGEST_TEXT) throw new Error(`${name} is too long to be read here.`)
  const text = await readAttachmentText(store, id)
  if (text === undefined) throw new Error(`${name} has no text.`)
  return text
}

async function readLines({ path, wanted, signal }: Reading): Promise<string> {
  const { offset: first = 1, limit = DEFAULT_LINES } = wanted
  const lines = await readInWorker(FILE_LINES, { path, first, limit }, { signal })
  if (!lines)
    throw new Error(`File is larger than 50 MB; read it in pieces with run_powershell (${IN_PIECES}).`)
  return `${path} (lines ${first}-${first + lines.count - 1} of ${lines.total})\n${lines.text}`
}

const wantedOf = ({ page, offset, limit }: ToolArgs): Wanted => ({
  page: page == null ? undefined : wholeArgument(page, 1, 1),
  offset: offset == null ? undefined : wholeArgument(offset, 1, 1),
  limit: limit == null ? undefined : wholeArgument(limit, DEFAULT_LINES, 1),
})

export const readFileTool: Tool = {
  name: 'read_file',
  risk: 'read',
  description:
    'Read a file on this PC. Text files return numbered lines (use offset/limit for big files). Images come back so you can see them; PDF, Word, Excel and PowerPoint files return their text, and page gives any page of a PDF.',
  parameters: fields(['path'], {
    path: { type: 'string' },
    page: whole('Of a PDF: the page to begin with'),
    offset: whole('First line (1-based)'),
    limit: whole('Number of lines (default 2000), or of pages with page'),
  }),
  label: ({ path }) => `Read ${path ?? ''}`,

  async run(args, ctx) {
    const { app, signal } = ctx
    const given = textArgument(args, 'path')
    if (/^https?:\/\//i.test(given)) throw new Error(`${given} is an address. Read it with web_fetch.`)
    const said = readMessage(given, args, ctx)
    if (said) return said
    const upload = await uploadNamed(given, ctx)
    if (upload?.private) return readUpload(app.store, upload, args)
    const path = await openableFile(app, upload ? app.store.filePath(upload.id) : given)
    const { size } = await existingFile(path)
    const wanted = wantedOf(args)
    const file = { path, size, wanted, signal }
    // The first bytes tell what a file is: uploads have no extension.
    const head = await headOf(path)
    const { kind } = describeFile(path, undefined, head)
    if (kind === 'image') return readPicture(file)
    const text =
      kind === 'pdf'
        ? pdfPart(path, await pdfPages(app.store, file), wanted)
        : (mayHaveOfficeText(head) && (await readOfficeFile(file))) ||
          (isMail(head) && documentPart(path, await readMail(path, { signal }), wanted)) ||
          (await readLines(file))
    return { text, meta: uploadAsSource(app.store, path) }
  },
}

/** The upload or document that a model means by an id or, within its chat, by a name. */
export async function uploadNamed(given: string, ctx: ToolContext): Promise<FileMeta | undefined> {
  const named = attachedId(given, ctx)
  // A file in the home folder may be called so, too.
  const id = isId(named) && (await fileIdOf(named, ctx).catch(() => named))
  const upload = id ? ctx.app.store.fileMeta(id) : undefined
  return canUseFile(upload, ctx.owner) ? upload : undefined
}

/** An upload's path ends in an id, which says nothing to a person. */
export function uploadAsSource(store: Store, path: string): ToolResult['meta'] {
  const upload = uploadAt(store, path)
  return upload && asSource(upload)
}

const asSource = ({ id, name }: FileMeta) => ({ sources: [{ fileId: id, fileName: name }] })
