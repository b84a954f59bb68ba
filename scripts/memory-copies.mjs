// The Memory server keeps what people tell it inside its own package, unless it is given a file. Earlier versions
// gave it none, and npm deletes all packages before it installs. Plain JavaScript only: the set-up uses this too.
import { copyFileSync, existsSync, mkdirSync, readdirSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { installOf, versionsFolder } from './versions.mjs'

const IN_PACKAGE = join('node_modules', '@modelcontextprotocol', 'server-memory', 'dist', 'memory.jsonl')
const KEPT = join('.cache', 'connector-memory')

/**
 * Copies what the package holds to where npm does not delete it. The core then takes it into the data folder.
 * @param {string} root
 */
export function keepMemory(root) {
  const file = join(root, IN_PACKAGE)
  const stats = statSync(file, { throwIfNoEntry: false })
  if (!stats) return
  mkdirSync(join(root, KEPT), { recursive: true })
  copyFileSync(file, join(root, KEPT, `${Math.round(stats.mtimeMs)}.jsonl`))
}

/**
 * All files that the server may have written for this program. npx runs the package of the folder that it is
 * started in, or else the one of its cache; and each version of the program has had packages of its own.
 * @param {string} root
 */
export function memoryFiles(root) {
  const install = installOf(root)
  const programs = [install, ...pathsIn(versionsFolder(install))]
  const { npm_config_cache, LOCALAPPDATA } = process.env
  const caches = [npm_config_cache, join(homedir(), '.npm'), LOCALAPPDATA && join(LOCALAPPDATA, 'npm-cache')]
  const launched = caches.flatMap((cache) => (cache ? pathsIn(join(cache, '_npx')) : []))
  const files = [
    ...programs.flatMap((folder) => pathsIn(join(folder, KEPT))),
    ...[...programs, ...launched].map((folder) => join(folder, IN_PACKAGE)),
  ]
  return [...new Set(files)].filter((file) => existsSync(file))
}

/**
 * What lies in a folder; nothing when there is no such folder.
 * @param {string} folder
 */
const pathsIn = (folder) => (existsSync(folder) ? readdirSync(folder).map((name) => join(folder, name)) : [])
