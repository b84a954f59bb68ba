/** What the model remembers about somebody stands in the Memory Center and on their profile: here, the two stay one. */
import type { PersonFact, PersonProfile } from '../../common/people/person.ts'
import type { Settings } from '../../common/settings.ts'
import { cleanText, LIMITS } from './input.ts'
import { addFacts, isSameFact } from './profiles.ts'
import { whoseFact } from './whose-fact.ts'

/** The source of such a fact: "Likes tea" may be remembered of the user as well, or have been written down by them. */
export const REMEMBERED = 'remember tool'

export const isRemembered = ({ source }: PersonFact): boolean => source === REMEMBERED

/** Gives whether the profile has changed. A fact that turns out to be somebody else's moves to them. */
export function correctFact(person: PersonProfile, own: PersonProfile[], before: string, now = ''): boolean {
  const old = cleanText(before, LIMITS.fact)
  const fact = person.facts.find((known) => isSameFact(known.text, old) && isRemembered(known))
  if (!fact) return false
  const corrected = { ...fact, text: cleanText(now, LIMITS.fact) }
  const { surely } = whoseFact(own, now)
  const isTheirs = !surely.length || surely.includes(person)
  person.facts = person.facts.flatMap((known) => (known !== fact ? known : now && isTheirs ? corrected : []))
  if (!isTheirs) for (const other of surely) addFacts(other, [corrected])
  return true
}

/** What is paused in the Memory Center is told by no profile either. */
export function withoutPaused(person: PersonProfile, { memory }: Settings): PersonProfile {
  // A draft of an earlier version may come from a stranger's page, and its fact waits on the profile.
  const held = memory.filter(({ status, about }) => status === 'paused' || (status === 'draft' && !about))
  const isHeld = (fact: PersonFact) =>
    isRemembered(fact) && held.some(({ text }) => isSameFact(text, fact.text))
  return held.length ? { ...person, facts: person.facts.filter((fact) => !isHeld(fact)) } : person
}
