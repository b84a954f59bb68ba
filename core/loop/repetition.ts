import type { CompletionResult, ModelMessage } from '../../common/models/models.ts'

/** So many steps in a row that bring nothing new: the model is told, and later has to sum up. */
const TOLD = 3
const ENDED = 8
/** So many different steps may be made in turns. */
const IN_TURNS = 4
/** The next page or key often gives the same answer each time, and gets somewhere all the same. */
const MORE_FOR_CHANGES = 5
/** Milliseconds. A step that took longer was a wait for something. */
const WAIT = 10_000

interface Step {
  calls: CompletionResult['toolCalls']
  /** What the model got for them. */
  results: ModelMessage[]
  /** One of the calls changes something. */
  changes: boolean
  calledAt: number
}

/** Notices a model that makes the same calls again and again, or a few in turns, although they give the same answers. */
export function watchForRepetition() {
  let recent: string[] = []
  let count = 0
  let hasChanged = false
  return ({ calls, results, changes, calledAt }: Step): 'told' | 'ended' | undefined => {
    const made = [calls.map(({ name, args }) => [name, args]), results.map(({ content }) => content)]
    const step = JSON.stringify(made)
    const isWait = Date.now() - calledAt > WAIT
    const isKnown = !isWait && recent.includes(step)
    if (!isKnown) recent = isWait ? [] : [...recent, step].slice(-IN_TURNS)
    count = isKnown ? count + 1 : 1
    const hasFailed = results.every(({ content }) => String(content).startsWith('Error: '))
    hasChanged = isKnown && (hasChanged || (changes && !hasFailed))
    const patience = hasChanged ? MORE_FOR_CHANGES : 1
    if (count === TOLD * patience) return 'told'
    if (count === ENDED * patience) return 'ended'
  }
}
