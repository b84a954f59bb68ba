import type { FileMeta } from '../../../common/files.ts'
import { countNoun } from '../../../common/text.ts'
import type { ToolContext, ToolResult } from '../../../common/tools.ts'
import { config } from '../../config.ts'
import { SCANNED } from '../../documents/pdf-text.ts'
import { existingFile } from '../../pc/existing-file.ts'
import { openableFile } from '../../pc/openable-file.ts'
import { MATCHING_LINES } from '../../pc/reader-tasks.ts'
import { readInWorker } from '../../system/reader.ts'
import { documentText, uploadAsSource, uploadNamed, uploadText } from './read-file.ts'

const MAX_LINES = 20

/** Where a long document speaks of something: a model with a small window gets only both of its ends. */
export async function searchInFile(given: string, content: string, ctx: ToolContext): Promise<ToolResult> {
  const upload = await uploadNamed(given, ctx)
  return searchIn(upload ?? (await openableFile(ctx.app, given)), content, ctx)
}

/** An upload, or a path of this PC. */
export async function searchIn(
  file: FileMeta | string,
  content: string,
  { app, signal }: ToolContext,
): Promise<ToolResult> {
  const { store, tenant } = app
  const [upload, path] = typeof file === 'string' ? [undefined, file] : [file, store.filePath(file.id)]
  const name = upload?.name ?? path
  // What was read out of it when it came in: a private upload lies nowhere, and members learn no path of this PC.
  const kept = upload?.private || tenant ? upload : undefined
  if (!kept) await existingFile(path)
  if (!content) throw new Error(`${name} is a file: read it with read_file, or give content to search in it.`)

  const text = kept ? await uploadText(store, kept) : await documentText(store, path, signal)
  if (text === '') return { text: `${name}: ${SCANNED}` }
  const found = await readInWorker(
    MATCHING_LINES,
    { path, text, content, max: MAX_LINES + 1 },
    { timeoutMs: config.searchTime, signal },
  )
  if (!found.length) return { text: `Nothing in ${name} matches. A single word finds more.` }
  // Else a model that counts them would tell this number as all.
  const heading =
    found.length > MAX_LINES
      ? `More than ${MAX_LINES} lines of ${name} match. The first:`
      : `${countNoun(found.length, 'line')} of ${name}:`
  return {
    text: [heading, ...found.slice(0, MAX_LINES)].join('\n'),
    meta: uploadAsSource(store, path),
  }
}
