import { truncate } from '../../../common/text.ts'
import type { ToolDefinition, ToolResult } from '../../../common/tools.ts'
import { mayHaveOfficeText } from '../../documents/office-kind.ts'
import { pdfText } from '../../documents/pdf-text.ts'
import { OFFICE_TEXT } from '../../documents/reader-tasks.ts'
import { existingFile } from '../../pc/existing-file.ts'
import { openableFile } from '../../pc/openable-file.ts'
import { FILE_LINES } from '../../pc/reader-tasks.ts'
import type { Store } from '../../store/store.ts'
import { IS_WIN } from '../../system/platform.ts'
import { readInWorker } from '../../system/reader.ts'
import { describeFile, headOf } from '../../uploads/file-kind.ts'
import { COPY_MIME, UNSEEN_PICTURE } from '../../uploads/pictures.ts'
import { PICTURE_COPY } from '../../uploads/reader-tasks.ts'
import { uploadAt } from '../../uploads/uploads.ts'
import { textArgument, wholeArgument } from '../arguments.ts'

const MAX_TEXT = 200_000
const DEFAULT_LINES = 2000
/** Long reports of a thousand pages take their time. */
const DOCUMENT_TIME = 120_000

const IN_PIECES = IS_WIN ? 'Get-Content -TotalCount / -Tail' : 'head, tail or sed -n'

interface Reading {
  path: string
  size: number
  first: number
  limit: number
  signal: AbortSignal
}

async function readPicture({ path, size, signal }: Reading): Promise<ToolResult> {
  const copy = await readInWorker(PICTURE_COPY, path, { signal }).catch(() => undefined)
  if (!copy) throw new Error(UNSEEN_PICTURE)
  return { text: `Image ${path} (${size} bytes)`, images: [{ mime: COPY_MIME, data: copy.whole }] }
}

async function readPdf({ path, signal }: Reading): Promise<string> {
  const text = await pdfText(path, { timeoutMs: DOCUMENT_TIME, signal })
  return `PDF ${path}:\n\n${truncate(text, MAX_TEXT)}`
}

/** Nothing when no Office program has made the file. */
async function readOffice({ path, signal }: Reading): Promise<string | undefined> {
  const read = await readInWorker(OFFICE_TEXT, path, { timeoutMs: DOCUMENT_TIME, signal })
  return read && `${read.kind.toUpperCase()} ${path}:\n\n${truncate(read.text, MAX_TEXT)}`
}

async function readLines({ path, first, limit, signal }: Reading): Promise<string> {
  const lines = await readInWorker(FILE_LINES, { path, first, limit }, { signal })
  if (!lines)
    throw new Error(`File is larger than 50 MB; read it in pieces with run_powershell (${IN_PIECES}).`)
  return `${path} (lines ${first}-${first + lines.count - 1} of ${lines.total})\n${lines.text}`
}

export const readFileTool: ToolDefinition = {
  name: 'read_file',
  category: 'pc',
  risk: 'read',
  description:
    'Read a file on this PC. Text files return numbered lines (use offset/limit for big files). Images come back so you can see them; PDF, Word, Excel and PowerPoint files return their text.',
  parameters: {
    type: 'object',
    properties: {
      path: { type: 'string' },
      offset: { type: 'integer', description: 'First line (1-based)' },
      limit: { type: 'integer', description: 'Number of lines (default 2000)' },
    },
    required: ['path'],
  },
  label: ({ path }) => `Read ${path ?? ''}`,

  async run(args, { app, signal }) {
    const path = await openableFile(app, textArgument(args, 'path'))
    const { size } = await existingFile(path)
    const first = wholeArgument(args.offset, 1, 1)
    const limit = wholeArgument(args.limit, DEFAULT_LINES, 1)
    const file = { path, size, first, limit, signal }
    // The first bytes tell what a file is: uploads have no extension.
    const head = await headOf(path)
    const { kind } = describeFile(path, undefined, head)
    if (kind === 'image') return readPicture(file)
    const text =
      kind === 'pdf'
        ? await readPdf(file)
        : (mayHaveOfficeText(head) && (await readOffice(file))) || (await readLines(file))
    return { text, meta: uploadAsSource(app.store, path) }
  },
}

/** An upload's path ends in an id, which says nothing to a person. */
function uploadAsSource(store: Store, path: string): ToolResult['meta'] {
  const upload = uploadAt(store, path)
  return upload && { sources: [{ fileId: upload.id, fileName: upload.name }] }
}
