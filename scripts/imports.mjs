// Which file of the project imports which.
import { readdirSync, readFileSync } from 'node:fs'
import { posix } from 'node:path'
import { ROOT } from './run.mjs'

/** Imports that run: `import type` and `typeof import(…)` leave nothing behind. */
const IMPORT =
  /^(?:import|export) (?!type )(?:[^'"]*? from )?'(\.[^']+)'|(?<!typeof )\bimport\('(\.[^']+)'\)/gm

/**
 * Each import in the code of some folders.
 * @param {string[]} folders
 */
export function* importsIn(folders) {
  for (const folder of folders) {
    for (const name of readdirSync(`${ROOT}/${folder}`, { recursive: true, encoding: 'utf8' })) {
      const file = `${folder}/${name.replaceAll('\\', '/')}`
      if (!/\.m?[jt]sx?$/.test(file)) continue
      for (const match of readFileSync(`${ROOT}/${file}`, 'utf8').matchAll(IMPORT))
        yield { file, target: posix.join(posix.dirname(file), match[1] ?? match[2]) }
    }
  }
}
