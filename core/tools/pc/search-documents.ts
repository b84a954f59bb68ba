import type { ToolContext } from '../../../common/tools.ts'
import { MATCHING_LINES } from '../../pc/reader-tasks.ts'
import { readInWorker } from '../../system/reader.ts'
import { documentText } from './read-file.ts'

/** Read at once. */
const LANES = 3
/** Of each file. */
const MAX_LINES = 3

/** Looks into PDF and Office files until the time is up: each path with its lines that fit, and how many were read. */
export async function searchDocuments(
  paths: string[],
  { content, timeMs }: { content: string; timeMs: number },
  { app, signal }: ToolContext,
) {
  const timeUp = AbortSignal.timeout(timeMs)
  const options = { signal: AbortSignal.any([signal, timeUp]) }
  const found: string[][] = []
  let read = 0
  const searchIn = async (path: string) => {
    const text = await documentText(app.store, path, options.signal)
    if (!text) return
    const lines = await readInWorker(MATCHING_LINES, { path, text, content, max: MAX_LINES }, options)
    if (lines.length) found.push([path, ...lines])
    read++
  }
  const waiting = paths.values()
  const work = async () => {
    for (const path of waiting) {
      if (timeUp.aborted) return
      // One that is locked, damaged or scanned is none of those that were read.
      await searchIn(path).catch(() => signal.throwIfAborted())
    }
  }
  await Promise.all(Array.from({ length: LANES }, work))
  const rest = timeUp.aborted ? ' in time: give a smaller folder for the others' : ''
  const looked = paths.length ? `, ${read} of ${paths.length} PDF and Office files read${rest}` : ''
  return { found: found.sort(([a], [b]) => (a < b ? -1 : 1)), looked }
}
