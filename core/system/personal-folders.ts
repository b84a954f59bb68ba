/** Where the person's Desktop, Documents and so on lie, which may be in OneDrive or bear a name of their language. */
import { spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { basename, dirname, join, relative, resolve, sep } from 'node:path'
import { IS_WIN } from './platform.ts'

/** By the name that everybody, models too, knows a folder by: its names in the settings of Linux and of Windows. */
const FOLDERS: Record<string, [linux: string, windows: string]> = {
  Desktop: ['XDG_DESKTOP_DIR', 'Desktop'],
  Documents: ['XDG_DOCUMENTS_DIR', 'Personal'],
  Downloads: ['XDG_DOWNLOAD_DIR', '{374DE290-123F-4565-9164-39C4925E467B}'],
  Music: ['XDG_MUSIC_DIR', 'My Music'],
  Pictures: ['XDG_PICTURES_DIR', 'My Pictures'],
  Videos: ['XDG_VIDEOS_DIR', 'My Video'],
}
const SHELL_FOLDERS = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders'

/** The folders that lie elsewhere than their name says, with their real places. */
export const movedFolders = (): [name: string, place: string][] => (moved ??= readMoved())

let moved: [name: string, place: string][] | undefined

function readMoved(): [name: string, place: string][] {
  const settings = IS_WIN ? windowsSettings() : linuxSettings()
  return Object.entries(FOLDERS).flatMap(([name, keys]) => {
    const place = settings.get(keys[IS_WIN ? 1 : 0])
    // Without a folder of its own, the whole home folder stands for it.
    const isElsewhere = place && ![homedir(), join(homedir(), name)].includes(resolve(place))
    return isElsewhere ? [[name, resolve(place)]] : []
  })
}

/**
 * For a path such as `~/Desktop/plan.md`: the file that the person finds there. What lies in another folder of that
 * name stays meant.
 */
export function inPersonalFolder(path: string): string {
  const [first, ...rest] = relative(homedir(), path).split(sep)
  const [, place] = movedFolders().find(([name]) => name.toLowerCase() === first.toLowerCase()) ?? []
  if (!place) return path
  const there = join(place, ...rest)
  if (rest.length && existsSync(path)) return path
  if (existsSync(there)) return there
  // A new file belongs into the folder that was named, such as a project that stayed where it was.
  if (rest.length) return join(inPersonalFolder(dirname(path)), basename(path))
  return existsSync(path) ? path : there
}

/** The lines of its file are like `XDG_DESKTOP_DIR="$HOME/Schreibtisch"`. */
function linuxSettings(): Map<string, string> {
  const file = join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'user-dirs.dirs')
  const text = existsSync(file) ? readFileSync(file, 'utf8') : ''
  return new Map(
    Array.from(text.matchAll(/^(XDG_\w+)="(.+)"$/gm), ([, key, place]) => [
      key,
      place.replace(/^\$HOME/, () => homedir()).replace(/\\(.)/g, '$1'),
    ]),
  )
}

/** Exported, because only a file has the letters of every language. */
function windowsSettings(): Map<string, string> {
  const folder = mkdtempSync(join(tmpdir(), 'brennic-'))
  try {
    const file = join(folder, 'folders.reg')
    spawnSync('reg', ['export', SHELL_FOLDERS, file, '/y'], { windowsHide: true, stdio: 'ignore' })
    return readRegistryFile(readFileSync(file, 'utf16le'))
  } catch {
    return new Map()
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

/** A text with variables stands there as the numbers of its bytes, over several lines. */
export function readRegistryFile(text: string): Map<string, string> {
  const values = text.replace(/\\\r?\n\s*/g, '').matchAll(/^"(.+?)"=(?:"(.*)"|hex\(2\):(.*))\r?$/gm)
  return new Map(
    Array.from(values, ([, key, plain, bytes]) => {
      const value = bytes
        ? Buffer.from(bytes.replaceAll(',', ''), 'hex').toString('utf16le').replace(/\0+$/, '')
        : plain.replace(/\\(.)/g, '$1')
      return [key, value.replace(/%([^%]+)%/g, (whole, name) => process.env[name] ?? whole)]
    }),
  )
}
