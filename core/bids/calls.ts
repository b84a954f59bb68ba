import { errorText } from '../../common/text.ts'
import { walkLadder } from '../models/ladder.ts'
import { type Bids, KIND, type LiveBid } from './run.ts'

export interface Request {
  prompt: string
  maxTokens: number
  /** A response format, for the router only. */
  format?: object
}

/** The first reply down the ladder that is not empty, trimmed. Fails when there is none. */
export function callModel(
  { app }: Bids,
  run: LiveBid,
  { prompt, maxTokens, format }: Request,
): Promise<string> {
  const { cp, signal, chatId, owner } = run
  return walkLadder(run, async ({ ref }) => {
    const isFormatted = format && ref.provider === 'openrouter' && !cp.noFormat
    try {
      const { content } = await app.models.complete({
        ref,
        messages: [{ role: 'user', content: prompt }],
        maxTokens,
        reasoningEffort: 'max',
        extraBody: isFormatted ? { response_format: format } : undefined,
        meta: { chatId, kind: KIND, ...(owner && { owner }) },
        signal,
      })
      return content.trim() || undefined
    } catch (error) {
      if (isFormatted && /response_format|schema/i.test(errorText(error))) cp.noFormat = true
      throw error
    }
  })
}
