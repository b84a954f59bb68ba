/** The programs that encrypt, decrypt and make keys. */
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, join } from 'node:path'
import { findProgram, IS_MAC, IS_WIN, runProgram } from '../system/platform.ts'

type Program = 'age' | 'age-keygen'

const TIME_LIMIT = 30_000
const MAX_COMPLAINT = 300
const INSTALL = IS_WIN
  ? 'winget install FiloSottile.age'
  : IS_MAC
    ? 'brew install age'
    : 'sudo apt install age'

export function findExe(name: Program): string | null {
  if (!IS_WIN) {
    return findProgram(
      [name],
      ['/usr/bin', '/usr/local/bin', '/opt/homebrew/bin', join(homedir(), '.local/bin')],
    )
  }
  const { LOCALAPPDATA = join(homedir(), 'AppData', 'Local'), ProgramFiles, PATH = '' } = process.env
  const folders = [
    join(LOCALAPPDATA, 'Microsoft', 'WinGet', 'Links'),
    join(ProgramFiles || 'C:\\Program Files', 'age'),
    join(LOCALAPPDATA, 'Programs', 'age'),
    ...PATH.split(';').filter(Boolean),
  ]
  return folders.map((folder) => join(folder, `${name}.exe`)).find(existsSync) ?? null
}

export function requireExe(name: Program): string {
  const file = findExe(name)
  if (!file) throw new Error(`${name}${IS_WIN ? '.exe' : ''} not found. Install it with: ${INSTALL}`)
  return file
}

/** Gives its output. A value goes in through `input`: everybody on the PC can read a command line. */
export async function runAge(name: Program, args: string[], input?: string): Promise<string> {
  const file = requireExe(name)
  const { code, out, err, killed } = await runProgram(file, args, { input, timeoutMs: TIME_LIMIT })
  if (code === 0) return out
  throw new Error(`${basename(file)} failed (${killed || code}): ${err.trim().slice(0, MAX_COMPLAINT)}`)
}
