/** The first step: which claims an answer makes, and which of them the web can settle. */
import type { App } from '../../common/app.ts'
import { errorText } from '../../common/errors.ts'
import { isRecord } from '../../common/records.ts'
import { cutLine, oneLine } from '../../common/text.ts'
import type { Claim } from '../../common/verification.ts'
import { listIn } from '../models/read-reply.ts'
import type { Live } from '../studies/run.ts'
import { askForJson, type Verification } from './run.ts'

const CHECKABLE_KINDS = ['fact', 'number', 'date', 'name']
const KINDS = [...CHECKABLE_KINDS, 'opinion', 'code', 'math']
const MAX_ASKED = 20
const MAX_KEPT = 24
const MAX_CHECKED = 12
const CLAIM_LENGTH = 400
const ERROR_LENGTH = 300

/** Only before a blank, or "3.5 kW" and every address would fall apart. Closing marks stay with their sentence. */
const SENTENCE_END = /(?<=[.!?]["'”’)*_]{0,3}) |(?<=[。！？])/

export const splitSentences = (text: string): string[] =>
  oneLine(text).split(SENTENCE_END).map(oneLine).filter(Boolean)

export async function extractClaims(app: App, run: Live<Verification>): Promise<Claim[]> {
  try {
    const entries = await askForJson(app, run, extractionMessages(run), (reply) => listIn(reply, 'claims'))
    return claimsOf(entries, run.sentences)
  } catch (error) {
    throw new Error(`Claim extraction failed: ${cutLine(errorText(error), ERROR_LENGTH)}`)
  }
}

const extractionMessages = ({ sentences, answer }: Verification) => ({
  system:
    'You extract atomic, falsifiable claims from an answer. Reply with only a JSON object and nothing else.',
  user: `List the atomic falsifiable claims of this answer, at most ${MAX_ASKED}. Each claim is one checkable fact, number, date or name or, when it is one, an opinion, code or math statement. Word it so that it can be understood on its own. sentenceIndex names the numbered sentence that it came from.

Sentences:
${sentences.map((sentence, index) => `${index}: ${sentence}`).join('\n')}

Answer:
${answer}

Reply with only a JSON object of the form {"claims": [{"claim": "...", "kind": "${KINDS.join('|')}", "sentenceIndex": 0}]}`,
})

/** Entries are numbered and counted as the model gave them; those without words are dropped afterwards. */
export function claimsOf(entries: unknown[], sentences: string[]): Claim[] {
  let checked = 0
  const claims = entries.slice(0, MAX_KEPT).map((entry, position): Claim => {
    const given = isRecord(entry) ? entry : { claim: entry }
    const claim = cutLine(given.claim, CLAIM_LENGTH)
    const kind = KINDS.find((kind) => kind === given.kind) ?? 'fact'
    const index = Number.isInteger(given.sentenceIndex) ? (given.sentenceIndex as number) : undefined
    const isFact = CHECKABLE_KINDS.includes(kind)
    const checkable = isFact && checked++ < MAX_CHECKED
    const whyNot = isFact
      ? `Over the ${MAX_CHECKED}-claim cap, so it was not checked.`
      : `${kind} claims are not checked against the web.`
    return {
      id: `c${position + 1}`,
      claim,
      kind,
      sentenceIndex: index ?? 0,
      // The first sentence is no guess for a claim without a number: it would be sent to be rewritten.
      sentence: sentences[index ?? -1] ?? claim,
      checkable,
      verdict: checkable ? 'pending' : 'not-checkable',
      quote: '',
      url: '',
      sourceDate: null,
      why: checkable ? '' : whyNot,
    }
  })
  return claims.filter(({ claim }) => claim)
}
