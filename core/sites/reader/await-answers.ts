import { Script } from 'node:vm'
import { awaitAnswers } from '../../artifacts/await-answers.js'

/** Lets the functions of a site's script wait for an answer in its preview, as those of an artifact do. */
export default (script: string): string => awaitAnswers(script, canBeRead)

function canBeRead(code: string): boolean {
  try {
    return !!new Script(code)
  } catch {
    return false
  }
}
