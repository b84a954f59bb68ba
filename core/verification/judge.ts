/** A model judges one claim, and is believed only where it quotes a page that was fetched for it. */
import type { App } from '../../common/app.ts'
import { isRecord } from '../../common/records.ts'
import { asText, cutLine } from '../../common/text.ts'
import type { Finding } from '../../common/verification.ts'
import { jsonBetween } from '../models/read-reply.ts'
import { quotesOf } from '../studies/quotes.ts'
import { assertNotStopped, type Live } from '../studies/run.ts'
import { askForJson, type Verification } from './run.ts'
import { findSources, type SourcePage } from './sources.ts'

const SHOWN_CHARS = 4000
const WHY_LENGTH = 500

const WHY_UNCONFIRMED = {
  refused: 'The source is private or local and was not fetched, so the claim is unconfirmed.',
  noSource: 'No usable source could be fetched for this claim, so it is unconfirmed.',
  noJudge: 'The checking model did not answer, so the claim is unconfirmed.',
  unusable: 'The judge reply was not usable, so the claim is unconfirmed.',
  unsettled: 'The sources did not settle this claim.',
  unclear: 'The judge did not give a clear verdict, so the claim is unconfirmed.',
  otherUrl: 'The judge cited a URL that was never fetched, so it was downgraded to unconfirmed.',
  otherWords: 'The judge quote is not a substring of the fetched page, so it was downgraded to unconfirmed.',
}

const NUMERIC_DATE = /\b20\d\d[-/](?:1[0-2]|0?[1-9])[-/](?:3[01]|[12]\d|0?[1-9])(?!\d)/
const MONTHS =
  'Jan(?:uary)?|Feb(?:ruary)?|Mar(?:ch)?|Apr(?:il)?|May|June?|July?|Aug(?:ust)?|Sep(?:t|tember)?|Oct(?:ober)?|Nov(?:ember)?|Dec(?:ember)?'
const WRITTEN_DATE = new RegExp(`\\b(?:${MONTHS})\\.?\\s+\\d{1,2},?\\s+20\\d\\d\\b`, 'i')

export const extractDate = (text: string): string | null =>
  (text.match(NUMERIC_DATE) ?? text.match(WRITTEN_DATE))?.[0] ?? null

const unconfirmed = (why: string): Finding => ({
  verdict: 'unconfirmed',
  quote: '',
  url: '',
  sourceDate: null,
  why,
})

/** Fails when the run is stopped, or the web cannot be searched. */
export async function checkClaim(app: App, run: Live<Verification>, claim: string): Promise<Finding> {
  const { pages, wasRefused } = await findSources(app, claim, run.signal)
  if (!pages.length) return unconfirmed(wasRefused ? WHY_UNCONFIRMED.refused : WHY_UNCONFIRMED.noSource)
  let finding = unconfirmed(WHY_UNCONFIRMED.noJudge)
  // A question back is no verdict: the next model is asked.
  const read = (reply: string) => {
    finding = validateJudge(reply, pages)
    return finding.why === WHY_UNCONFIRMED.unusable ? undefined : finding
  }
  return askForJson(app, run, judgeMessages(claim, pages), read).catch(() => {
    assertNotStopped(run)
    return finding
  })
}

const judgeMessages = (claim: string, pages: SourcePage[]) => ({
  system:
    'You are a strict judge. Reply with only JSON: {"verdict": "supported" | "contradicted" | "unconfirmed", "quote": "an exact quote from a source below", "url": "the source URL", "why": "one short reason"}. You may cite only a URL listed below, and only a quote that occurs word for word in that source.',
  user: `Claim: ${claim}

Sources:
${pages.map(({ url, text }, index) => `--- Source ${index + 1}: ${url}\n${text.slice(0, SHOWN_CHARS)}`).join('\n\n')}

Judge the claim against these sources. Use unconfirmed when no source settles it.`,
})

export function validateJudge(reply: string, pages: SourcePage[]): Finding {
  const judged = jsonBetween(reply, ['{}'])
  if (!isRecord(judged)) return unconfirmed(WHY_UNCONFIRMED.unusable)
  const verdict = asText(judged.verdict).toLowerCase()
  const why = cutLine(judged.why, WHY_LENGTH)
  if (verdict === 'unconfirmed') return unconfirmed(why || WHY_UNCONFIRMED.unsettled)
  if (verdict !== 'supported' && verdict !== 'contradicted') return unconfirmed(WHY_UNCONFIRMED.unclear)

  const page = pages.find(({ url }) => url === judged.url)
  if (!page) return unconfirmed(WHY_UNCONFIRMED.otherUrl)
  const quote = asText(judged.quote).trim()
  if (!quotesOf(page.text)(quote)) return unconfirmed(WHY_UNCONFIRMED.otherWords)
  return {
    verdict: verdict === 'supported' ? 'verified' : verdict,
    quote,
    url: page.url,
    sourceDate: extractDate(page.text),
    why,
  }
}
