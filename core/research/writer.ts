import type { App } from '../../common/app.ts'
import { callLadder, type LadderRun } from '../models/ladder.ts'
import { markdownOf } from '../models/read-reply.ts'
import { KIND } from './run.ts'

const MAX_TOKENS = 32_000
/** Up to here a reply is no report, and no section of one. */
const TOO_SHORT = 100
/** A heading or a citation. What has neither is an excuse, however long. */
const WRITTEN = /^#|\[\d/m

/** The text of the first model that writes one. Fails when none does. */
export const askWriter = (app: App, run: LadderRun, prompt: string): Promise<string> =>
  callLadder(app, run, {
    prompt,
    kind: KIND,
    maxTokens: MAX_TOKENS,
    reasoningEffort: 'max',
    read(reply) {
      const text = markdownOf(reply)
      return text.length > TOO_SHORT && WRITTEN.test(text) ? text : undefined
    },
  })
