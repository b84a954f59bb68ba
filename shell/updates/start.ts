import { join } from 'node:path'
import type { UpdateState } from '../../common/updates.ts'
import { isWritable } from '../../scripts/set-up-lock.mjs'
import { installOf, releaseIn, versionIn } from '../../scripts/versions.mjs'
import { ROOT } from '../launch.ts'
import type { Shell } from '../shell.ts'
import { Updater } from './updater.ts'

const MANAGED = 'Installed in a folder that Brennic AI may not change: whoever installed it there updates it.'

/** Only a release updates itself, and only where that needs nobody's password. */
export function startAutoUpdate(shell: Shell, root = ROOT): Updater {
  const state = firstState(root)
  shell.updater = new Updater(shell, root, state)
  if (state.status === 'idle') shell.updater.start()
  return shell.updater
}

function firstState(root: string): UpdateState {
  const current = releaseIn(root)
  if (!current) return { status: 'dev', current: versionIn(join(root, 'package.json')) ?? '' }
  return isWritable(installOf(root))
    ? { status: 'idle', current }
    : { status: 'managed', current, note: MANAGED }
}
