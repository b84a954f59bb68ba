/** The check of one answer, claim by claim, against pages of the web. */
import type { RunEnd } from './studies.ts'

export type Verdict = 'pending' | 'verified' | 'contradicted' | 'unconfirmed' | 'not-checkable'

export interface Finding {
  verdict: Verdict
  /** The page's own words, and its address. Empty unless the claim is verified or contradicted. */
  quote: string
  url: string
  /** The page's date, as the page writes it. */
  sourceDate: string | null
  why: string
}

export interface Claim extends Finding {
  id: string
  claim: string
  kind: string
  sentenceIndex: number
  /** The sentence of the answer that makes the claim. */
  sentence: string
  checkable: boolean
}

export interface VerificationSummary {
  total: number
  /** The verified, contradicted and unconfirmed claims together. */
  checked: number
  verified: number
  contradicted: number
  unconfirmed: number
  notCheckable: number
}

export interface VerificationRun {
  id: string
  chatId: string
  msgId: string
  status: 'queued' | 'extracting' | 'checking' | RunEnd
  stage: string
  answer: string
  sentences: string[]
  /** The claims; null until they have been extracted. */
  claims: Claim[] | null
  summary: VerificationSummary
  startedAt: number
  endedAt: number | null
  error: string | null
  owner: string | null
  /** The position of the claim that is being checked. */
  current: number | null
}

export function summaryText(summary: VerificationSummary): string {
  const { checked, verified, contradicted, unconfirmed, notCheckable } = summary
  const rest = notCheckable ? `, ${notCheckable} not-checkable` : ''
  return `${checked} checked: ${verified} verified, ${contradicted} contradicted, ${unconfirmed} unconfirmed${rest}`
}

/** The message that asks the assistant to put the contradicted claims right. */
export function buildFixPrompt({ claims }: Pick<VerificationRun, 'claims'>): string {
  const lines = (claims ?? [])
    .filter(({ verdict }) => verdict === 'contradicted')
    .map(
      ({ sentence, claim, why, url, quote }) =>
        `- "${sentence || claim}" — contradicted: ${why} Evidence: ${url}${quote && ` "${quote}"`}`,
    )
  return [
    'Rewrite only the contradicted sentences in your previous answer, using the evidence below. Leave every verified and unconfirmed sentence exactly as it was. Cite the evidence URL for each rewritten sentence.',
    'Contradicted sentences:',
    ...(lines.length ? lines : ['(none)']),
  ].join('\n')
}
