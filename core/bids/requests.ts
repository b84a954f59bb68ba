/** What models are asked for a bid pack. */
import { lines, paragraphs } from '../../common/text.ts'
import type { Request } from './calls.ts'
import { uncoveredList, withStatus } from './compliance.ts'
import type { BidRun, ComplianceRow, Draft, Section, Source } from './run.ts'

const LONG_REPLY = 16_000
const SHORT_REPLY = 8000

const EXTRACTION_FORMAT = {
  type: 'json_schema',
  json_schema: {
    name: 'bid_extraction_or_text',
    strict: false,
    schema: { type: 'object', properties: { requirements: { type: 'array' } }, required: ['requirements'] },
  },
}

export const extractionRequest = ({ label, text }: Source): Request => ({
  maxTokens: LONG_REPLY,
  format: EXTRACTION_FORMAT,
  ifCut: (stump) => stump,
  prompt: paragraphs(
    'You are a bid compliance extractor. Extract every requirement of the text below. Invent no clause: only quote or paraphrase what the text says.',
    lines(
      'Return only JSON:',
      '{"requirements": [{"id": "R1", "section": "where in the text it stands", "text": "the requirement", "type": "must_have or info", "deadline": "YYYY-MM-DD or empty", "must_have": true}]}',
      'The ids are R1, R2, ... in order. must_have is true for mandatory clauses.',
    ),
    `Source: ${label}\n${text}`,
  ),
})

/** Where the model has no room for all clauses at once, it writes a section in pieces, each for some of them. */
interface Piece {
  clauses: string[]
  number: number
  count: number
}

export const draftRequest = (
  { goal }: BidRun,
  { key, title }: Section,
  { clauses, number, count }: Piece,
): Request => ({
  maxTokens: SHORT_REPLY,
  prompt: paragraphs(
    `You draft one section of a bid proposal: "${title}" (${key}).`,
    count > 1 &&
      `The section is written in ${count} pieces, each for some of the requirements, and this is piece ${number}.${number > 1 ? ' Go on without a heading, a greeting or an introduction.' : ''}${number < count ? ' Write no closing words.' : ''}`,
    `Goal: ${goal}`,
    `Requirements (cite the requirement IDs that the section covers, for example R1, R3):\n${clauses.join('\n')}`,
    `Write markdown for this section only${number > 1 ? '' : `, under the heading "## ${title}"`}. Cite requirement IDs inline, each by itself and never as a range. Invent no facts, prices, deadlines or qualifications that are not in the requirements or the goal. When a must-have requirement cannot be covered from what you have, say so plainly and do not cite it: every ID that you write counts as covered.`,
  ),
})

export const headed = ({ title, text }: Draft) => (text.startsWith('#') ? text : `## ${title}\n\n${text}`)

export const pricingRequest = ({ goal, pricingNotes }: BidRun, clauses: string[]): Request => ({
  maxTokens: SHORT_REPLY,
  prompt: paragraphs(
    'You are the pricing agent of a bid proposal.',
    `Goal: ${goal}`,
    `The user's pricing notes, the only source of numbers:\n"""\n${pricingNotes || '(none provided)'}\n"""`,
    `Requirements:\n${clauses.join('\n')}`,
    'Produce a markdown pricing table and CSV-ready rows. Every price comes verbatim from the notes. Write a line item whose number is not in the notes with [CONFIRM] in place of a price. Never invent prices.',
    // Every line outside the table ends up in the pricing file.
    'Return the table, a blank line, then the same items as CSV rows under the header item,amount,notes, with every cell in double quotes. Write nothing else: no heading, no remark, no code fence.',
  ),
})

export function mergeRequest({ goal, cp }: BidRun): Request {
  const compliance = cp.compliance!
  const idsOf = (status: ComplianceRow['status']) =>
    withStatus(compliance, status)
      .map(({ id }) => id)
      .join(', ') || 'none'
  return {
    maxTokens: LONG_REPLY,
    prompt: paragraphs(
      'Merge these sections into one complete bid proposal in markdown.',
      `Goal: ${goal}`,
      ...cp.drafts!.map(headed),
      `## Pricing\n\n${cp.pricing}`,
      `Compliance: ${cp.coverage}% of must-have requirements covered. Missing: ${idsOf('missing')}. Assumed: ${idsOf('assumed')}.`,
      `List the missing and assumed items plainly at the end, under "## Missing or assumed":\n${uncoveredList(compliance)}`,
      'Keep the requirement IDs and every [CONFIRM]. Give the pricing as its table, without the CSV rows. Add no price that is not in the pricing section. Reply with the proposal alone.',
    ),
  }
}
