/**
 * A new version is on trial until it has started well once. So long `current.json` names the version `before` it,
 * which takes over when the start fails: only a running program finds the release with the mend.
 */
import { config } from '../../core/config.ts'
import { writeJsonAtomic } from '../../core/store/json.ts'
import { isAlive } from '../../core/system/platform.ts'
import { currentFile, installOf, releaseIn, trialIn } from '../../scripts/versions.mjs'

/** A start can also end by a power cut or an impatient person, and then says little about the version. */
const MAX_STARTS = 2

let patience: NodeJS.Timeout | undefined

const save = (root: string, content: object) =>
  writeJsonAtomic(currentFile(installOf(root)), content, { flush: true })

/** Neither a full disk nor an install that somebody has closed meanwhile ends a program that runs. */
function isSaved(root: string, content: object): boolean {
  try {
    save(root, content)
    return true
  } catch (error) {
    console.error('How the update starts could not be noted:', error)
    return false
  }
}

export const beginTrial = (root: string, version: string) => save(root, { version, before: releaseIn(root) })

/** Notes one more start of the version in this folder; false when it has had enough of them. */
export function mayStart(root: string): boolean {
  const trial = trialIn(root)
  if (!trial) return true
  const { starts = 0, pid } = trial
  // Started again while it still comes up, it only brings that copy to the front.
  if (pid && pid !== process.pid && isAlive(pid)) return true
  if (starts === MAX_STARTS) return false
  isSaved(root, { ...trial, starts: starts + 1, pid: process.pid })
  return true
}

/** A start that hangs fails, too: no click on the icon would help, and perhaps nobody is there. */
export function limitStart(): void {
  patience = setTimeout(() => process.exit(1), config.firstStartPatience).unref()
}

/** It has started well, and stays. */
export function passTrial(root: string): void {
  clearTimeout(patience)
  const trial = trialIn(root)
  if (trial) isSaved(root, { version: trial.version })
}

/** From the next start on, the version before runs again. Returns what happened, for the log. */
export function failTrial(root: string): string | undefined {
  const trial = trialIn(root)
  if (!trial) return undefined
  const { version, before } = trial
  if (!isSaved(root, { version: before, failed: version })) return undefined
  return `${version} does not start here. ${before} takes over until the next release.`
}
