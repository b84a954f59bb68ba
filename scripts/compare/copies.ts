/** The two versions that are compared, each in a folder that nobody changes meanwhile. */
import { execFile, execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { ROOT } from '../run.mjs'
import { isAlive } from '../set-up-lock.mjs'

const COPIES = join(ROOT, '.cache', 'compare')

/** The project as it is now, ready to start. */
export const presentState = () => prepared(copy())

/** A commit, ready to start. A checkout beside the project, such as `brennic-0bdb1782`, is used as it is. */
export function stateAt(commit: string): Promise<string> {
  const args = ['rev-parse', '--short=8', `${commit}^{commit}`]
  const hash = execFileSync('git', args, { cwd: ROOT, encoding: 'utf8' }).trim()
  const beside = `${ROOT}-${hash}`
  return prepared(existsSync(beside) ? beside : copy(hash))
}

function copy(commit?: string): string {
  removeLeftOver()
  mkdirSync(COPIES, { recursive: true })
  const folder = mkdtempSync(join(COPIES, `${process.pid}-${commit ?? 'now'}-`))
  process.on('exit', () => rmSync(folder, { recursive: true, force: true }))
  // With an index of its own git leaves that of the project alone.
  const options = { cwd: ROOT, env: { ...process.env, GIT_INDEX_FILE: join(folder, '.index') } }
  execFileSync('git', commit ? ['read-tree', commit] : ['add', '--all'], options)
  execFileSync('git', ['checkout-index', '--all', `--prefix=${folder}/`], options)
  // As links they take no room. What else an older version needs, it installs by itself.
  execFileSync('cp', ['-al', join(ROOT, 'node_modules'), folder])
  return folder
}

function removeLeftOver(): void {
  for (const name of existsSync(COPIES) ? readdirSync(COPIES) : [])
    if (!isAlive(Number.parseInt(name, 10))) rmSync(join(COPIES, name), { recursive: true, force: true })
}

/** Installs and builds what is missing. */
async function prepared(folder: string): Promise<string> {
  await promisify(execFile)(process.execPath, [join(folder, 'scripts', 'prepare-update.mjs')], {
    cwd: folder,
  })
  return folder
}
