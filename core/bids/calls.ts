import { askRung, markdownOf, walkLadder } from '../models/ladder.ts'
import { withFormat } from '../studies/response-format.ts'
import { type Bids, KIND, type LiveBid } from './run.ts'

export interface Request {
  prompt: string
  maxTokens: number
  /** A response format, for the router only. */
  format?: object
}

/** The first reply down the ladder that is not empty, trimmed. Fails when there is none. */
export function callModel({ app }: Bids, run: LiveBid, { format, ...request }: Request): Promise<string> {
  return walkLadder(run, async (rung) => {
    const ask = (response_format?: object) =>
      askRung(app, run, rung, {
        ...request,
        kind: KIND,
        reasoningEffort: 'max',
        extraBody: { response_format },
      })
    const sent = rung.ref.provider === 'openrouter' ? format : undefined
    return markdownOf(await withFormat(run.cp, sent, ask)) || undefined
  })
}
