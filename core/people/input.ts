/** What callers and the file may say of a person. Only these fields are taken, so no password is ever stored. */
import { uid } from '../../common/ids.ts'
import { clamp } from '../../common/numbers.ts'
import type { PersonContact, PersonFact } from '../../common/people/person.ts'
import { isRecord } from '../../common/records.ts'
import { is, type RecordOf } from '../../common/shape.ts'
import { oneLine } from '../../common/text.ts'

/** In characters. */
export const LIMITS = {
  name: 200,
  relationship: 300,
  org: 300,
  role: 300,
  notes: 2000,
  source: 300,
  phone: 120,
  email: 254,
  website: 500,
  fact: 1000,
}

const USUAL_CONFIDENCE = 0.8
const LOW_CONFIDENCE = 0.5
const CONFIDENCE_WORDS = new Map([
  ['low', 0.2],
  ['medium', 0.6],
  ['med', 0.6],
  ['high', 0.9],
])
const FRACTION = /^(0?\.\d+|1(\.0+)?)$/

const CONTACT = { phone: is.plain, email: is.plain, website: is.plain }
const FACT = is.either(is.plain, is.record({ text: is.plain, fact: is.plain, source: is.plain }))

export const PERSON_FIELDS = {
  name: is.plain,
  displayName: is.plain,
  relationship: is.plain,
  org: is.plain,
  organization: is.plain,
  role: is.plain,
  ...CONTACT,
  contact: is.orNull(is.record(CONTACT)),
  notes: is.plain,
  source: is.plain,
  confidence: is.plain,
  fact: FACT,
  text: is.plain,
  facts: is.orNull(is.list(FACT)),
  /** The fact's id or its words. */
  removeFact: is.text,
  lastSeenAt: is.plain,
  sharing: is.plain,
  owner: is.orNull(is.text),
}

export type PersonInput = RecordOf<typeof PERSON_FIELDS>

export const cleanText = (value: unknown, limit: number): string =>
  typeof value === 'object' ? '' : oneLine(String(value ?? '')).slice(0, limit)

/** Takes every part from `valueFor`. */
export const cleanContact = (valueFor: (part: keyof PersonContact) => unknown): PersonContact => ({
  phone: cleanText(valueFor('phone'), LIMITS.phone),
  email: cleanText(valueFor('email'), LIMITS.email),
  website: cleanText(valueFor('website'), LIMITS.website),
})

/** Models give their confidence as a number, as a number in a text, or as a word. */
export function confidenceToNumber(value: unknown): number {
  if (typeof value === 'number' && Number.isFinite(value)) return clamp(value, 0, 1)
  const word = typeof value === 'string' ? value.trim().toLowerCase() : ''
  return FRACTION.test(word) ? Number(word) : (CONFIDENCE_WORDS.get(word) ?? USUAL_CONFIDENCE)
}

export const isLowConfidence = (value: unknown): boolean => confidenceToNumber(value) < LOW_CONFIDENCE

export const timeOf = (value: unknown): number | undefined => (typeof value === 'number' ? value : undefined)

/** Out of a text or a record; nothing when it says nothing. */
export function cleanFact(value: unknown, fallbackText?: unknown): PersonFact | undefined {
  const given = isRecord(value) ? value : { text: value }
  const text = cleanText(given.text || given.fact || fallbackText, LIMITS.fact)
  if (!text) return
  return {
    id: typeof given.id === 'string' && given.id ? given.id : uid('pf_'),
    text,
    source: cleanText(given.source, LIMITS.source),
    confidence: confidenceToNumber(given.confidence),
    createdAt: timeOf(given.createdAt) ?? Date.now(),
  }
}

export const cleanFacts = (values: unknown): PersonFact[] =>
  Array.isArray(values) ? values.flatMap((value) => cleanFact(value) ?? []) : []
