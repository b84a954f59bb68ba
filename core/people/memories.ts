/** What the model remembers about somebody stands in the Memory Center and on their profile: here, the two stay one. */
import { mentionedPeople } from '../../common/people/mentioned.ts'
import type { PersonFact, PersonProfile } from '../../common/people/person.ts'
import type { Settings } from '../../common/settings.ts'
import { cleanText, LIMITS } from './input.ts'
import { addFacts, isSameFact } from './profiles.ts'
import { personMeant } from './whose-fact.ts'

/** The source of such a fact. */
export const REMEMBERED = 'remember tool'

/** "Likes tea" may be remembered of the user as well, so the fact must say whom it is about. */
export const isRemembered = ({ source, text }: PersonFact, person: PersonProfile): boolean =>
  source === REMEMBERED || mentionedPeople([person], text).length > 0

/** Gives whether the profile has changed. A fact that turns out to be somebody else's moves to them. */
export function correctFact(person: PersonProfile, own: PersonProfile[], before: string, now = ''): boolean {
  const old = cleanText(before, LIMITS.fact)
  const fact = person.facts.find((known) => isSameFact(known.text, old) && isRemembered(known, person))
  if (!fact) return false
  const corrected = { ...fact, text: cleanText(now, LIMITS.fact) }
  const named = mentionedPeople(own, now)
  const isTheirs = !named.length || named.includes(person)
  person.facts = person.facts.flatMap((known) => (known !== fact ? known : now && isTheirs ? corrected : []))
  const other = !isTheirs && personMeant(own, now)
  if (other) addFacts(other, [corrected])
  return true
}

/** What waits for approval in the Memory Center, or is paused there, is told by no profile either. */
export function approvedOnly(person: PersonProfile, { memory }: Settings): PersonProfile {
  const held = memory.filter(({ status }) => status !== 'active')
  const isHeld = (fact: PersonFact) =>
    held.some(
      ({ text, status }) =>
        isSameFact(text, fact.text) &&
        // A draft may repeat what somebody has written down long ago.
        (status === 'draft' ? fact.source === REMEMBERED : isRemembered(fact, person)),
    )
  return held.length ? { ...person, facts: person.facts.filter((fact) => !isHeld(fact)) } : person
}
