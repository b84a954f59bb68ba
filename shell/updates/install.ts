/** Gets a release ready beside the one that runs, and makes it the one that starts. `root` is the running one's folder. */
import { existsSync } from 'node:fs'
import { link, mkdir, readdir, readFile, readlink, rm, stat, symlink, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { oneLine } from '../../common/text.ts'
import { DAY } from '../../common/time.ts'
import { runProgram, type ShellOptions } from '../../core/system/platform.ts'
import { isAlive, lockIn } from '../../scripts/set-up-lock.mjs'
import {
  currentFile,
  installOf,
  isVersion,
  readyFile,
  releaseIn,
  updateOf,
  versionIn,
  versionsFolder,
} from '../../scripts/versions.mjs'
import type { Release } from './feed.ts'
import { beginTrial } from './trial.ts'

/** A set-up may have to fetch every package, on a slow line. */
const SET_UP_PATIENCE = 30 * 60_000

/** What was replaced so long before the running version was built, no open page needs any more. */
const OPEN_PAGES_MS = 14 * DAY

const folderOf = (root: string, version: string) => join(versionsFolder(installOf(root)), version)
const remove = (path: string) => rm(path, { recursive: true, force: true, maxRetries: 3 })

/** When this returns, the release starts without a wait and without a network. When it fails, nothing is left of it. */
export async function prepare(root: string, release: Release, download: () => Promise<Buffer>) {
  const { version, sha256 } = release
  const folder = folderOf(root, version)
  await removeOthers(root, version)
  // A copy with another data folder has switched to it, and may run from it. Whatever else lies there is
  // not trusted: a power cut can leave the mark and lose the files.
  if (updateOf(installOf(root)) === folder) return
  if (await isBeingSetUp(folder)) throw new Error(`An earlier set-up of ${version} is still at work.`)
  try {
    await unpack(await download(), folder)
    // With another version in it, the restart would find the same update again, and again.
    if (releaseIn(folder) !== version) throw new Error(`${release.file} does not hold version ${version}.`)
    await sharePackages(root, folder)
    const options = { cwd: folder, timeoutMs: SET_UP_PATIENCE }
    await run(`Setting up ${version}`, process.execPath, [join('scripts', 'prepare-update.mjs')], options)
    await shareInterface(root, folder).catch(() => {})
    // Never through a link that came in the archive.
    await writeFile(readyFile(folder), sha256, { flag: 'wx', flush: true })
  } catch (error) {
    await remove(folder)
    throw error
  }
}

/** From the next start on, the install's starter hands over to this version. */
export function switchTo(root: string, version: string): void {
  if (!existsSync(readyFile(folderOf(root, version)))) throw new Error(`The folder of ${version} is gone.`)
  beginTrial(root, version)
}

/** Removes all versions but the one that runs, the one that would start, and the one that comes. */
async function removeOthers(root: string, coming: string): Promise<void> {
  const install = installOf(root)
  const kept = [basename(root), versionIn(currentFile(install)), coming]
  for (const name of await readdir(versionsFolder(install)).catch(() => []))
    if (isVersion(name) && !kept.includes(name)) await remove(folderOf(root, name))
}

/** A set-up outlives a program that was killed, and would write into the next one's files. */
async function isBeingSetUp(folder: string): Promise<boolean> {
  const lock = lockIn(folder)
  const [owner, file] = await Promise.all([readFile(lock, 'utf8'), stat(lock)]).catch(() => [])
  // After so long the owner's number belongs to another process.
  return !!owner && !!file && Date.now() - file.mtimeMs < SET_UP_PATIENCE && isAlive(Number(owner))
}

/** Into its place for good: a folder that is renamed builds its interface again. */
async function unpack(archive: Buffer, folder: string): Promise<void> {
  await remove(folder)
  await mkdir(folder, { recursive: true })
  await run('Unpacking', 'tar', ['-xzf', '-', '--strip-components=1'], { cwd: folder, input: archive })
}

async function run(what: string, program: string, args: string[], options: ShellOptions): Promise<void> {
  const { code, err, killed } = await runProgram(program, args, options)
  if (code !== 0) throw new Error(`${what} failed: ${killed || oneLine(err) || `exit ${code}`}`)
}

/** With the same packages as before it needs no download and hardly any room: the files get a second name. */
async function sharePackages(root: string, folder: string): Promise<void> {
  const packages = join(folder, 'node_modules')
  try {
    const [before, now] = await Promise.all([root, folder].map(lockedPackages))
    if (isDeepStrictEqual(before, now)) await linkTree(join(root, 'node_modules'), packages)
  } catch {
    // Some disks know no links. The set-up then installs the packages.
    await remove(packages)
  }
}

/** Pages that are open in browsers load their further parts as they need them, also after the restart. */
async function shareInterface(root: string, folder: string): Promise<void> {
  const [old, fresh] = [root, folder].map((place) => join(place, 'dist', 'assets'))
  await mkdir(fresh, { recursive: true })
  const names = await readdir(old)
  const times = await Promise.all(names.map(async (name) => (await stat(join(old, name))).mtimeMs))
  const built = Math.max(...times)
  for (const name of names.filter((_, index) => built - times[index] < OPEN_PAGES_MS))
    await link(join(old, name), join(fresh, name)).catch(() => {})
}

/** Without the program's own entry, which names its version. */
async function lockedPackages(folder: string): Promise<unknown> {
  const { packages } = JSON.parse(await readFile(join(folder, 'package-lock.json'), 'utf8'))
  return { ...packages, '': undefined }
}

async function linkTree(from: string, to: string): Promise<void> {
  await mkdir(to)
  for (const entry of await readdir(from, { withFileTypes: true })) {
    const [old, fresh] = [join(from, entry.name), join(to, entry.name)]
    if (entry.isDirectory()) await linkTree(old, fresh)
    else if (entry.isSymbolicLink()) await symlink(await readlink(old), fresh)
    else await link(old, fresh)
  }
}
