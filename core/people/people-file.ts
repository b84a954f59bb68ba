import type { PersonProfile } from '../../common/people/person.ts'
import { isRecord } from '../../common/records.ts'
import { is } from '../../common/shape.ts'
import { type DataFile, listFile } from '../store/data-file.ts'
import type { Store } from '../store/store.ts'
import { cleanContact, cleanFacts, cleanText, confidenceToNumber, LIMITS, timeOf } from './input.ts'
import { TEXT_FIELDS } from './profiles.ts'

const STORED = { id: is.required(is.plain), name: is.required(is.plain) }

/** Profiles of older forms, or edited by hand, are read as today's. */
export function peopleFile(store: Store): DataFile<PersonProfile[]> {
  const file = listFile<object>(store, 'people.json', STORED, { indent: 2, wrappedIn: ['people'] })
  return { ...file, read: () => file.read().flatMap((raw) => storedProfile(raw) ?? []) }
}

function storedProfile(raw: unknown): PersonProfile | undefined {
  if (!isRecord(raw)) return
  const id = cleanText(raw.id, LIMITS.name)
  const name = cleanText(raw.name, LIMITS.name)
  if (!id || !name) return
  const contact = isRecord(raw.contact) ? raw.contact : raw
  const createdAt = timeOf(raw.createdAt) ?? 0
  const person = {
    ...raw,
    id,
    name,
    displayName: cleanText(raw.displayName, LIMITS.name) || name,
    contact: cleanContact((part) => contact[part]),
    facts: cleanFacts(raw.facts),
    confidence: confidenceToNumber(raw.confidence),
    lastSeenAt: timeOf(raw.lastSeenAt),
    createdAt,
    updatedAt: timeOf(raw.updatedAt) ?? createdAt,
    owner: raw.owner || null,
    sharing: raw.sharing === 'org' ? 'org' : 'private',
  } as PersonProfile
  for (const field of TEXT_FIELDS) if (typeof person[field] !== 'string') person[field] = ''
  return person
}
