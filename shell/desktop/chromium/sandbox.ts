import { IS_MAC, IS_WIN } from '../../../core/system/platform.ts'

const OFF = '--no-sandbox'

/** Set once the engine has refused to start with its sandbox, as it does in some containers. */
let refused = false

/**
 * Whether the engine has to run without the sandbox that keeps pages from this PC. It stays on
 * wherever it can start: root cannot have it, and some containers forbid it. `BRENNIC_SANDBOX=1` insists.
 */
function noSandboxWanted(): boolean {
  if (IS_WIN || IS_MAC || process.env.BRENNIC_SANDBOX === '1') return false
  return refused || process.getuid?.() === 0 || process.argv.includes(OFF)
}

let told = false

/** What the engine, and the program where it starts itself, are given for it. */
export function noSandboxArgs(): string[] {
  if (!noSandboxWanted()) return []
  if (!told) console.warn('The web engine cannot have its sandbox here and runs without it.')
  told = true
  return [OFF]
}

/** Takes note of a failed start; true when it failed for want of the sandbox, and another try may do. */
export function sandboxRefused(engineWords: string): boolean {
  if (noSandboxWanted() || !/sandbox/i.test(engineWords)) return false
  refused = true
  return noSandboxWanted()
}
