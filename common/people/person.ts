import { holdsWords } from '../words.ts'

export interface PersonFact {
  id: string
  text: string
  source: string
  /** From 0 to 1. */
  confidence: number
  createdAt: number
}

export interface PersonContact {
  phone: string
  email: string
  website: string
}

/** Somebody whom the person deals with. Two profiles may bear the same name. */
export interface PersonProfile {
  id: string
  /** The name by which the person is found. */
  name: string
  /** The name by which the person is shown. */
  displayName: string
  relationship: string
  org: string
  role: string
  contact: PersonContact
  notes: string
  /** What is known of the person, the oldest fact first. */
  facts: PersonFact[]
  source: string
  /** From 0 to 1. */
  confidence: number
  /** When the person was last mentioned or saved. */
  lastSeenAt?: number
  createdAt: number
  updatedAt: number
  owner: string | null
  /** Sharing is kept for the user's own reference: it shows the profile to nobody else. */
  sharing: 'private' | 'org'
}

/**
 * Whose profile a memory goes to. Somebody new has no id. Where a profile alone is to be filled, `fact` and what else it
 * learns stand here, and the memory only tells of them until it is approved.
 */
export type PersonLearned = Pick<PersonProfile, 'name'> &
  Partial<Pick<PersonProfile, 'id' | 'relationship' | 'org' | 'role' | 'contact' | 'notes'>> & {
    fact?: string
  }

/** Who somebody is, as far as it is known. */
export const standingOf = ({ relationship, org, role }: PersonProfile): string[] =>
  [relationship, org, role].filter(Boolean)

/** "Callum (son)" */
export function whoIs(person: PersonProfile): string {
  const standing = standingOf(person).join(', ')
  return `${person.displayName}${standing && ` (${standing})`}`
}

/** Finds people by their names and standing, not by facts, notes or contact details. */
export const searchPeople = (people: PersonProfile[], query: string): PersonProfile[] =>
  people.filter((person) => holdsWords([person.name, ...standingOf(person)].join(' '), query))
