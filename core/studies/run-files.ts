/** One file for each run, in its kind's folder. */

import { mkdirSync, rmSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord } from '../../common/records.ts'
import { hasEnded } from '../../common/studies.ts'
import { config } from '../config.ts'
import { maybe, wholeInForm } from '../store/form.ts'
import { ID, TEXT } from '../store/forms.ts'
import { setAside, writeJsonAtomic, writePiecesAtomic } from '../store/json.ts'
import { type Live, type Run, storedOf } from './run.ts'
import type { StudyRuns } from './study-runs.ts'

const RUN = {
  id: ID,
  status: TEXT,
  name: maybe(''),
  goal: maybe(''),
  chatId: maybe(''),
  stage: maybe(''),
  error: maybe(''),
  note: maybe(''),
  startedAt: maybe(0),
  endedAt: maybe(0),
}

/** Bytes at the beginning of a file that tell whether its run is over. */
const HEAD = 16 * 1024

const folderOf = <R extends Run>({ app, kind }: StudyRuns<R>) => join(app.store.dir, kind.folder)

/** A run that cannot be written goes on in memory, and is tried again: its file may say that it is still under way. */
export function writeRun<R extends Run>(runs: StudyRuns<R>, run: Live<R>): void {
  const { app, kind } = runs
  if (app.store.closed || run.unwritten) return
  const fields = { untold: run.untold, ...storedOf(run) }
  for (const field of kind.unsaved ?? []) delete fields[field as keyof R]
  try {
    mkdirSync(folderOf(runs), { recursive: true })
    const file = join(folderOf(runs), `${run.id}.json`)
    if (kind.encode) writePiecesAtomic(file, kind.encode(fields))
    else writeJsonAtomic(file, fields, { indent: kind.indent ?? 0 })
    Object.assign(run, { savedAt: Date.now(), dirty: false })
  } catch (error) {
    console.error(`${kind.noun} save failed`, error)
    run.saveTimer ??= setTimeout(() => runs.save(run), config.saveRetry).unref()
  }
}

export async function savedIds<R extends Run>(runs: StudyRuns<R>): Promise<string[]> {
  const names = await readdir(folderOf(runs)).catch(() => [])
  return names.filter((name) => name.endsWith('.json')).map((name) => name.slice(0, -'.json'.length))
}

/**
 * Whether a run has ended and was told, as far as its file says so without being parsed: each start asks this of all
 * runs ever made, and a tournament's holds tens of megabytes.
 */
export async function isOver<R extends Run>(runs: StudyRuns<R>, id: string): Promise<boolean> {
  const file = await readFile(join(folderOf(runs), `${id}.json`)).catch(() => {})
  const head = file?.toString('latin1', 0, HEAD) ?? ''
  // Some older files have that field at their end.
  if (head.includes('"untold"') || file?.subarray(-HEAD).includes('"untold"')) return false
  // The run's own status stands before those of its parts.
  const [, status = ''] = /"status":\s*"(\w+)"/.exec(head) ?? []
  return hasEnded({ status })
}

/** Nothing of a file that is missing or damaged. The steps of a run build on each other, so no part is used. */
export async function readRun<R extends Run>(runs: StudyRuns<R>, id: string): Promise<R | undefined> {
  const { store } = runs.app
  const path = join(folderOf(runs), `${id}.json`)
  const text = await readFile(path, 'utf8').catch(() => {})
  if (text === undefined) return
  const run = runIn(runs, text)
  if (run) return run.id === id ? run : undefined
  try {
    store.tellDamage({ path, aside: setAside(path) })
  } catch {
    // Another reader was quicker.
  }
}

function runIn<R extends Run>({ kind }: StudyRuns<R>, text: string): R | undefined {
  try {
    const file = JSON.parse(text)
    const hasCheckpoint = !kind.form?.cp || isRecord(file.cp)
    const run = wholeInForm<R>({ ...RUN, ...kind.form }, file)
    if (run && hasCheckpoint && kind.isWhole?.(run) !== false) return run
  } catch {}
}

export function deleteRunFile<R extends Run>(runs: StudyRuns<R>, id: string): void {
  try {
    rmSync(join(folderOf(runs), `${id}.json`), { force: true })
  } catch (error) {
    console.error(`A ${runs.kind.noun} could not be deleted:`, error)
  }
}
