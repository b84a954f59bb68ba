import { execFile } from 'node:child_process'
import { rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { errorText } from '../../common/errors.ts'
import { uid } from '../../common/ids.ts'
import {
  IS_WIN,
  orAtHome,
  runPosixShell,
  runProgram,
  type ShellOptions,
  type ShellResult,
} from '../system/platform.ts'

/** A command line on Windows ends at 32,767 characters. */
const MAX_ENCODED = 30_000

export const POWERSHELL_START = ['-NoLogo', '-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass']
const SETUP =
  "$ProgressPreference = 'SilentlyContinue'; [Console]::OutputEncoding = $OutputEncoding = [Text.UTF8Encoding]::new($false)"
/** A script file reports 0 when only its last command failed; an encoded one does not. */
const EXIT_CODE = 'exit [int](-not $?)'
/**
 * So PowerShell refuses our file before anything has run, where a company forbids scripts. It says so in the language of
 * the system, and version 7 in fewer words. A script that ours starts may be refused, too: then ours has a line number.
 */
const SCRIPTS_FORBIDDEN =
  /brennic_[\w-]+\.ps1(?!:\d).*(about_Execution_Policies|UnauthorizedAccess(?!Exception))/
const BYTE_ORDER_MARK = '\uFEFF'

/** The shell behind the tool `run_powershell` on this system. */
export const runShell = IS_WIN ? runPowerShell : runPosixShell

/** Runs a PowerShell script on Windows. Never fails: the result tells what went wrong. */
export async function runPowerShell(command: string, options: ShellOptions = {}): Promise<ShellResult> {
  const result = await runPowerShellFile(command, options)
  // It breaks its lines anywhere.
  if (!SCRIPTS_FORBIDDEN.test(result.err.replace(/\r?\n/g, ''))) return result
  // Commands are allowed everywhere. Of these PowerShell tells the errors as XML.
  const encoded = Buffer.from(`${SETUP}\n${command}`, 'utf16le').toString('base64')
  if (encoded.length > MAX_ENCODED) return result
  const program = await (powerShell ??= findPowerShell())
  return runProgram(program, [...POWERSHELL_START, '-EncodedCommand', encoded], orAtHome(options))
}

/** Runs the command from a file that only this user can read: other programs see every command line. */
export async function runPowerShellFile(command: string, options: ShellOptions = {}): Promise<ShellResult> {
  const program = await (powerShell ??= findPowerShell())
  const file = join(tmpdir(), `${uid('brennic_')}.ps1`)
  try {
    await writeFile(file, `${BYTE_ORDER_MARK}${SETUP}\n${command}\n${EXIT_CODE}\n`, { mode: 0o600 })
    return await runProgram(program, [...POWERSHELL_START, '-File', file], orAtHome(options))
  } catch (error) {
    return { code: -1, out: '', err: errorText(error), killed: '' }
  } finally {
    await rm(file, { force: true })
  }
}

let powerShell: Promise<string> | undefined

/** PowerShell 7 where it is installed, else the one that Windows brings. */
function findPowerShell(): Promise<string> {
  return new Promise((resolve) => {
    execFile('where.exe', ['pwsh'], { windowsHide: true }, (error) =>
      resolve(error ? 'powershell.exe' : 'pwsh.exe'),
    )
  })
}
