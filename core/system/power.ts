import { runProgram } from './platform.ts'

const PATIENCE = 3000

/** How each system tells that the person wants it to save power. */
const ASKED: Partial<Record<NodeJS.Platform, [program: string, args: string[], saves: RegExp]>> = {
  linux: ['powerprofilesctl', ['get'], /^power-saver/],
  darwin: ['/usr/bin/pmset', ['-g'], /\blowpowermode\s+1/],
  win32: [
    'powershell.exe',
    [
      '-NoProfile',
      '-Command',
      '[Windows.System.Power.PowerManager,Windows.System.Power,ContentType=WindowsRuntime]::EnergySaverStatus',
    ],
    /^On\b/,
  ],
}

/** Whether this PC is to save power: then nothing is worked out ahead. False where the system does not tell. */
export async function savesPower(): Promise<boolean> {
  const [program, args, saves] = ASKED[process.platform] ?? []
  if (!program) return false
  const { out } = await runProgram(program, args!, { timeoutMs: PATIENCE })
  return saves!.test(out)
}
