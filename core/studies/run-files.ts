/** One file for each run, in its kind's folder. */
import { mkdirSync, rmSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { hasShape, is } from '../../common/shape.ts'
import { writeJsonAtomic, writePiecesAtomic } from '../store/json.ts'
import type { Live, Run } from './run.ts'
import type { StudyRuns } from './study-runs.ts'

const RUN = is.record({ id: is.required(is.id), status: is.required(is.text) })
const WITH_CHECKPOINT = is.record({ cp: is.required(is.record({})) })

const folderOf = <R extends Run>({ app, kind }: StudyRuns<R>) => join(app.store.dir, kind.folder)

/** A run that cannot be written goes on in memory. */
export function writeRun<R extends Run>(runs: StudyRuns<R>, run: Live<R>): void {
  const { app, kind } = runs
  if (app.store.closed || run.unwritten) return
  const fields = Object.fromEntries([...kind.saved, 'untold' as const].map((field) => [field, run[field]]))
  try {
    mkdirSync(folderOf(runs), { recursive: true })
    const file = join(folderOf(runs), `${run.id}.json`)
    if (kind.encode) writePiecesAtomic(file, kind.encode(fields as R))
    else writeJsonAtomic(file, fields, { indent: kind.indent ?? 0 })
    Object.assign(run, { savedAt: Date.now(), dirty: false })
  } catch (error) {
    console.error(`${kind.noun} save failed`, error)
  }
}

export async function savedIds<R extends Run>(runs: StudyRuns<R>): Promise<string[]> {
  const names = await readdir(folderOf(runs)).catch(() => [])
  return names.filter((name) => name.endsWith('.json')).map((name) => name.slice(0, -'.json'.length))
}

/** Nothing of a file that is missing or damaged; it is left where it lies. */
export async function readRun<R extends Run>(runs: StudyRuns<R>, id: string): Promise<R | undefined> {
  const { saved, defaults, isWhole } = runs.kind
  try {
    const file: unknown = JSON.parse(await readFile(join(folderOf(runs), `${id}.json`), 'utf8'))
    const record = { ...defaults?.(), ...(file as R) }
    const hasCheckpoint = !saved.includes('cp' as keyof R) || hasShape(WITH_CHECKPOINT, record)
    const isRun = hasShape(RUN, record) && record.id === id && hasCheckpoint
    return isRun && isWhole?.(record) !== false ? record : undefined
  } catch {
    return undefined
  }
}

export function deleteRunFile<R extends Run>(runs: StudyRuns<R>, id: string): void {
  try {
    rmSync(join(folderOf(runs), `${id}.json`), { force: true })
  } catch (error) {
    console.error(`A ${runs.kind.noun} could not be deleted:`, error)
  }
}
