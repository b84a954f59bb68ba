/** What the scripts for Windows and macOS have in common: one program plays a whole call. */
import { truncate } from '../../../common/text.ts'
import type { ShellResult } from '../../system/platform.ts'

/** When a call has to end. */
export interface Limits {
  signal: AbortSignal
  timeoutMs: number
}

/** For the second program, which lets go of the keys and which no Stop ends. */
export const RELEASING = { timeoutMs: 8000 }

const MAX_LOG = 4000
const MAX_WARNINGS = 600

/** What the script printed; without a word from it, its failure is thrown. */
export function scriptResult(program: string, { code, killed, ...printed }: ShellResult): string {
  const [out, err] = [printed.out.trim(), printed.err.trim()]
  if (code !== 0 && !out) throw new Error(killed || err || `${program} exited with ${code}`)
  return truncate(out || '(done)', MAX_LOG) + (err && `\n(warnings: ${truncate(err, MAX_WARNINGS)})`)
}
