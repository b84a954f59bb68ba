import type { ModelInfo, Usage } from '../../common/models/models.ts'
import type { AnswerCallbacks, AttemptOptions } from './complete.ts'
import type { FittedRequest } from './fit-request.ts'
import { noUsage } from './usage.ts'

/** Times one attempt and notices whether the caller has heard anything of it. */
export class Stopwatch {
  startedAt = Date.now()
  firstWordAt = 0
  heard = false
  written = ''
  pieces = 0

  listen(
    { onText, onReasoning, onToolProgress, onTextWasThought }: AnswerCallbacks = {},
    onPiece?: () => void,
  ): AttemptOptions['callbacks'] {
    const word = (callback?: (text: string) => void) => {
      return (text: string) => {
        this.firstWordAt ||= Date.now()
        this.written += text
        if (!callback) return
        this.heard = true
        callback(text)
      }
    }
    return {
      onText: word(onText),
      onReasoning: word(onReasoning),
      onTextWasThought,
      onToolProgress: (event) => {
        if (!onToolProgress) return
        this.heard = true
        onToolProgress(event)
      },
      onPiece: () => {
        this.pieces++
        onPiece?.()
      },
    }
  }

  /**
   * By our own estimate. A tool call is no text that anybody hears, but most servers send each token as a piece.
   * Before the first one nobody knows whether the model has begun.
   */
  soFar({ estimate, window }: FittedRequest, price: ModelInfo['price']): Usage | undefined {
    if (!this.pieces) return
    const prompt = Math.round(estimate * window.scale)
    const completion = Math.max(this.pieces, window.count(this.written))
    const cost = price ? prompt * price.prompt + completion * price.completion : 0
    return { ...noUsage(), prompt, completion, cost }
  }

  measure(usage: Usage): Usage {
    usage.durationMs = Math.max(1, Date.now() - this.startedAt)
    usage.ttftMs = this.firstWordAt ? Math.max(0, this.firstWordAt - this.startedAt) : usage.durationMs
    if (usage.completion) usage.tps = Math.round((usage.completion / usage.durationMs) * 10_000) / 10
    return usage
  }
}
