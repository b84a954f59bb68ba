import type { App } from '../../common/app.ts'
import { StatusError } from '../../common/errors.ts'
import { type ModelRef, modelKey } from '../../common/models/models.ts'
import { countWords, NOTHING_TO_POLISH, POLISH_FAILED, type Rewrite } from '../../common/writing.ts'
import { config } from '../config.ts'
import { modelLadder } from '../models/ladder.ts'
import { wholeReply } from '../models/whole-reply.ts'
import { buildRewritePrompt, SYSTEM, type Wish } from './prompt.ts'
import { parseRewrite } from './reply.ts'

const MAX_SELECTION = 20_000
/** Of an answer to a short text. A longer one gets room, and time, for each of its versions. */
const MAX_TOKENS = 4000
const LETTERS_IN_TOKEN = 2.5
const TEMPERATURE = 0.3

interface Circumstances {
  projectInstructions?: string
  /** The member of an organisation who asks. */
  owner?: string
}

/** The versions of the first model that gives usable ones; else the last model's failure. Nothing is kept. */
export async function polishText(
  app: App,
  selection: string,
  wish: Wish,
  { projectInstructions, owner }: Circumstances,
): Promise<Rewrite> {
  if (!selection.trim()) throw new StatusError(400, NOTHING_TO_POLISH)
  if (selection.length > MAX_SELECTION)
    throw new StatusError(400, 'That selection is too long to polish at once.')

  const prompt = buildRewritePrompt(selection, wish, projectInstructions)
  const maxTokens = MAX_TOKENS + Math.ceil((selection.length * wish.keys.length) / LETTERS_IN_TOKEN)
  const tried = new Set<string>()
  let failure: unknown = new Error(POLISH_FAILED)
  for await (const ref of candidates(app)) {
    if (!ref.id || tried.has(modelKey(ref))) continue
    tried.add(modelKey(ref))
    try {
      const variants = parseRewrite(await completeOnce(app, ref, { prompt, maxTokens, owner }), wish.keys)
      return { variants, before: countWords(selection) }
    } catch (error) {
      failure = error
    }
  }
  throw failure
}

/** The ladder is built only when the agent model has failed. */
async function* candidates(app: App): AsyncGenerator<ModelRef> {
  const { agentModel } = app.store.settings
  yield app.models.resolve(agentModel)
  for (const { ref } of await modelLadder(app, agentModel)) yield ref
}

interface Request {
  prompt: string
  maxTokens: number
  owner?: string
}

async function completeOnce(app: App, ref: ModelRef, { prompt, maxTokens, owner }: Request): Promise<string> {
  const signal = AbortSignal.timeout(Math.round((config.polishCall * maxTokens) / MAX_TOKENS))
  try {
    const answer = await app.models.complete({
      ref,
      messages: [
        { role: 'system', content: SYSTEM },
        { role: 'user', content: prompt },
      ],
      reasoningEffort: 'low',
      maxTokens,
      extraBody: { temperature: TEMPERATURE },
      meta: { kind: 'writing', ...(owner && { owner }) },
      signal,
    })
    return wholeReply(answer)
  } catch (error) {
    throw signal.aborted ? new Error('The writing model did not answer in time.') : error
  }
}
