import { shell } from '../../api/shell.ts'
import { isThisPc } from '../../api/this-pc.ts'

/** The system that the desktop program runs on; null in an ordinary browser. */
const shellPlatform = shell()?.platform ?? null

/** An ordinary browser on the same PC tells the system; elsewhere nobody does, and the Windows wording stands. */
const system = shellPlatform ?? systemOfThisPc()
export const isMacPlatform = system === 'darwin'
export const isLinuxPlatform = system === 'linux'
export const isPosixPlatform = isMacPlatform || isLinuxPlatform

export const shellLocale = shell()?.locale || globalThis.navigator?.language || 'en'

function systemOfThisPc() {
  if (!isThisPc) return null
  const { platform } = navigator
  return /^Mac/.test(platform) ? 'darwin' : /Linux/.test(platform) ? 'linux' : null
}
