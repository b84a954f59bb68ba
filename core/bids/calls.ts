import { askRung, walkLadder } from '../models/ladder.ts'
import { markdownOf } from '../models/read-reply.ts'
import { longerStump } from '../models/whole-reply.ts'
import { withFormat } from '../studies/response-format.ts'
import { type Bids, KIND, type LiveBid } from './run.ts'

export interface Request {
  prompt: string
  maxTokens: number
  /** A response format, for the router only. */
  format?: object
  /** What to take when a reply was cut off: the next one would end at the same place. */
  ifCut?(stump: string): string
}

/**
 * The first reply down the ladder that can be used, trimmed; else the last one that is not empty. Fails when
 * there is none.
 */
export async function callModel(
  { app }: Bids,
  run: LiveBid,
  { format, ifCut, ...request }: Request,
  isUsable: (reply: string) => unknown = () => true,
): Promise<string> {
  let unusable = ''
  const reply = walkLadder(run, async (rung) => {
    const ask = (response_format?: object) =>
      askRung(app, run, rung, {
        ...request,
        kind: KIND,
        reasoningEffort: 'max',
        extraBody: { response_format },
      })
    const sent = rung.ref.provider === 'openrouter' ? format : undefined
    const reply = withFormat(run.cp, sent, ask)
    reply.catch((error) => (unusable = markdownOf(longerStump(unusable, error))))
    const text = markdownOf(await (ifCut ? reply.catch((error) => ifCut(stumpOf(error))) : reply))
    if (text && isUsable(text)) return text
    unusable = text || unusable
  })
  return reply.catch((error) => {
    if (run.signal.aborted || !unusable) throw error
    return unusable
  })
}

function stumpOf(error: unknown): string {
  const stump = longerStump('', error)
  if (!stump) throw error
  return stump
}
