import { shell } from '../../api/shell.ts'

/** The system that the desktop program runs on; null in an ordinary browser, which gets the Windows wording. */
export const shellPlatform = shell()?.platform ?? null
export const isMacPlatform = shellPlatform === 'darwin'
export const isLinuxPlatform = shellPlatform === 'linux'
export const isPosixPlatform = isMacPlatform || isLinuxPlatform

export const shellLocale = shell()?.locale || globalThis.navigator?.language || 'en'
