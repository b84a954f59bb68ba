import { countNoun } from '../../../common/text.ts'
import type { ToolContext, ToolResult } from '../../../common/tools.ts'
import { config } from '../../config.ts'
import { SCANNED } from '../../documents/pdf-text.ts'
import { existingFile } from '../../pc/existing-file.ts'
import { openableFile } from '../../pc/openable-file.ts'
import { MATCHING_LINES } from '../../pc/reader-tasks.ts'
import { readInWorker } from '../../system/reader.ts'
import { readAttachmentText } from '../../uploads/uploads.ts'
import { documentText, uploadAsSource, uploadNamed } from './read-file.ts'

const MAX_LINES = 20

/** Where a long document speaks of something: a model with a small window gets only both of its ends. */
export async function searchInFile(given: string, content: string, ctx: ToolContext): Promise<ToolResult> {
  const { store } = ctx.app
  const upload = await uploadNamed(given, ctx)
  const path = upload ? store.filePath(upload.id) : await openableFile(ctx.app, given)
  const name = upload?.name ?? path
  if (!upload?.private) await existingFile(path)
  if (!content) throw new Error(`${name} is a file: read it with read_file, or give content to search in it.`)

  const text = upload?.private
    ? await readAttachmentText(store, upload.id)
    : await documentText(store, path, ctx.signal)
  if (text === '') return { text: `${name}: ${SCANNED}` }
  const found = await readInWorker(
    MATCHING_LINES,
    { path, text, content, max: MAX_LINES },
    { timeoutMs: config.searchTime, signal: ctx.signal },
  )
  if (!found.length) return { text: `Nothing in ${name} matches. A single word finds more.` }
  return {
    text: [`${countNoun(found.length, 'line')} of ${name}:`, ...found].join('\n'),
    meta: uploadAsSource(store, path),
  }
}
