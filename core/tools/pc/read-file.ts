import { readFile } from 'node:fs/promises'
import { guessMime, mimeKind } from '../../../common/files.ts'
import { truncate } from '../../../common/text.ts'
import type { ToolDefinition, ToolResult } from '../../../common/tools.ts'
import { pdfText } from '../../documents/pdf-text.ts'
import { WORD_TEXT } from '../../documents/reader-tasks.ts'
import { existingFile } from '../../pc/existing-file.ts'
import { resolvePath } from '../../pc/paths.ts'
import { FILE_LINES } from '../../pc/reader-tasks.ts'
import { refuseClosedFile } from '../../store/closed-file.ts'
import { IS_WIN } from '../../system/platform.ts'
import { readInWorker } from '../../system/reader.ts'
import { textArgument, wholeArgument } from '../arguments.ts'

const MAX_IMAGE = 15 * 1024 ** 2
const MAX_TEXT = 200_000
const DEFAULT_LINES = 2000
/** Long reports of a thousand pages take their time. */
const DOCUMENT_TIME = 120_000

const IN_PIECES = IS_WIN ? 'Get-Content -TotalCount / -Tail' : 'head, tail or sed -n'

interface Reading {
  path: string
  size: number
  mime: string
  first: number
  limit: number
  signal: AbortSignal
}

/** What a kind of file is to a model; everything else is read as text. */
const READERS: Record<string, (file: Reading) => Promise<string | ToolResult>> = {
  async image({ path, size, mime }) {
    if (size > MAX_IMAGE) throw new Error('Image is larger than 15 MB.')
    const data = await readFile(path, 'base64')
    return { text: `Image ${path} (${size} bytes)`, images: [{ mime, data }] }
  },
  async pdf({ path, signal }) {
    const text = await pdfText(path, { timeoutMs: DOCUMENT_TIME, signal })
    return `PDF ${path}:\n\n${truncate(text, MAX_TEXT)}`
  },
  async docx({ path, signal }) {
    const text = await readInWorker(WORD_TEXT, path, { timeoutMs: DOCUMENT_TIME, signal })
    return `DOCX ${path}:\n\n${truncate(text, MAX_TEXT)}`
  },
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
    'Read a file on this PC. Text files return numbered lines (use offset/limit for big files). Images come back so you can see them; PDF and DOCX return their text.',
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
    const path = resolvePath(textArgument(args, 'path'))
    await refuseClosedFile(app, path)
    const { size } = await existingFile(path)
    const mime = guessMime(path)
    const read = READERS[mimeKind(mime, path)] ?? readLines
    const first = wholeArgument(args.offset, 1, 1)
    const limit = wholeArgument(args.limit, DEFAULT_LINES, 1)
    return read({ path, size, mime, first, limit, signal })
  },
}
