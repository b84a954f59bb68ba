import type { CompletionResult, ModelMessage } from '../../common/models/models.ts'

/** So many equal steps in a row: the model is told, and later has to sum up. */
const TOLD = 3
const ENDED = 8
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

/** Notices a model that makes the same calls again and again, although they give the same answer. */
export function watchForRepetition() {
  let last = ''
  let count = 0
  return ({ calls, results, changes, calledAt }: Step): 'told' | 'ended' | undefined => {
    const isWait = Date.now() - calledAt > WAIT
    const made = [calls.map(({ name, args }) => [name, args]), results.map(({ content }) => content)]
    const step = isWait ? '' : JSON.stringify(made)
    count = step && step === last ? count + 1 : 1
    last = step
    const patience = changes ? MORE_FOR_CHANGES : 1
    if (count === TOLD * patience) return 'told'
    if (count === ENDED * patience) return 'ended'
  }
}
