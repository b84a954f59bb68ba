import { statSync } from 'node:fs'
import { expandHome } from '../pc/paths.ts'

const isFile = (path: string) => !!statSync(path, { throwIfNoEntry: false })?.isFile()

/**
 * A connector's program and its arguments, with the home folder that a shell would have put for "~". A path may have
 * been typed without quotes: which blanks are its own, only the disk tells.
 */
export function commandLine(command: string, args: string[]): string[] {
  const asGiven = [command, ...args].map(expandHome)
  const words = [...asGiven[0].split(' '), ...asGiven.slice(1)]
  if (!/[\\/]/.test(words[0]) || isFile(asGiven[0])) return asGiven
  const last = words.findIndex((_, index) => isFile(words.slice(0, index + 1).join(' ')))
  return last < 0 ? asGiven : [words.slice(0, last + 1).join(' '), ...words.slice(last + 1)]
}
