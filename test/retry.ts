/**
 * A real window or page on a busy machine stumbles now and then, so a test that drives one gets a second try; the
 * report names what needed it. Anywhere else a second try would only hide a race.
 *
 * No test has to ask: it counts that a bench opened a page, or that a web engine or a screen was started. What a
 * `beforeAll` starts counts for the rest of its file.
 */
import type { ChildProcess } from 'node:child_process'
import { subscribe } from 'node:diagnostics_channel'
import { basename } from 'node:path'
import { afterEach, beforeAll, beforeEach, type RunnerTask, type TestError } from 'vitest'

const DRAWS = /chrom|edge|^Xvfb$/i

const driving = { file: false, test: false }
let scope: keyof typeof driving = 'file'

export function drivesPage(): void {
  driving[scope] = true
}

export function retryWhatDrivesPages(): void {
  subscribe('child_process', (message) => {
    const child = (message as { process: ChildProcess }).process
    child.once('spawn', () => DRAWS.test(basename(child.spawnfile)) && drivesPage())
  })
  // biome-ignore lint/correctness/noEmptyPattern: the runner reads from this pattern that no fixture is wanted
  beforeAll(({}, file) => allowRetry(file))
  beforeEach(() => {
    scope = 'test'
    driving.test = false
  })
  afterEach(() => {
    scope = 'file'
  })
}

function allowRetry(task: RunnerTask): void {
  if (task.type === 'suite') task.tasks.forEach(allowRetry)
  else task.retry ||= { count: 1, condition: mayTryAgain } as RunnerTask['retry']
}

/** The report forgets why the first try failed, and that is all there is to find the race by. */
function mayTryAgain(error: TestError): boolean {
  if (!driving.file && !driving.test) return false
  // Of a locator that waited in vain, only the cause knows the line.
  const told = [error.stack ?? error.message, error.diff, error.cause?.stack]
  console.warn(`Tried again after: ${told.filter(Boolean).join('\n')}`)
  return true
}
