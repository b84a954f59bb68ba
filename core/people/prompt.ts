import { subjectWords } from '../../common/everyday-words.ts'
import { mentionedPeople } from '../../common/people/mentioned.ts'
import { type PersonProfile, standingOf } from '../../common/people/person.ts'
import { factsLine } from '../../common/text.ts'

const MAX_MENTIONED = 5
const MAX_RECENT = 3
const MAX_FACTS = 5
/** With older ones that the question is about. */
const MOST_FACTS = 15
const NO_CONTACT = { phone: '', email: '', website: '' }

/** Whom a model is told about, out of people in the order in which they were last seen. */
export function selectPeople(people: PersonProfile[], text: string) {
  const mentioned = mentionedPeople(people, text).slice(0, MAX_MENTIONED)
  const recent = people.filter((person) => !mentioned.includes(person)).slice(0, MAX_RECENT)
  return { mentioned, recent }
}

/** Nobody's number leaves this PC unless the question names them. */
export function peopleBlock(mentioned: PersonProfile[], recent: PersonProfile[], question: string): string {
  const asked = subjectWords(question)
  const lines = [
    ...mentioned.map((person) => personLine(person, asked, MAX_FACTS)),
    ...recent.map((person) => personLine({ ...person, contact: NO_CONTACT }, asked)),
  ].filter(Boolean)
  const isLong = [...mentioned, ...recent].some(({ facts }) => facts.length > 1)
  const note = isLong ? ['Where two facts about somebody differ, the later one holds.'] : []
  return lines.length ? ['\n\n## People you remember', ...note, ...lines].join('\n') : ''
}

/**
 * The newest, those that the question is about, and the `first` that were told: who asks for a cake does not speak of
 * an allergy that is known for years.
 */
function factsFor({ name, facts }: PersonProfile, asked: Set<string>, first: number): string[] {
  const words = asked.difference(subjectWords(name))
  const told = facts.filter(
    ({ text }, index) =>
      index < first || index >= facts.length - MAX_FACTS || !words.isDisjointFrom(subjectWords(text)),
  )
  const others = told.slice(first).slice(first - MOST_FACTS)
  return [...told.slice(0, first), ...others].map(({ text }) => text)
}

/** Empty where nothing but the name is known. */
function personLine(person: PersonProfile, asked: Set<string>, firstFacts = 0): string {
  const { phone, email, website } = person.contact
  const standing = standingOf(person).join(', ')
  const contact = factsLine(phone, email, website)
  const facts = factsFor(person, asked, firstFacts)
  const known = [
    person.notes && `notes: ${person.notes}`,
    contact && `contact: ${contact}`,
    facts.length && `facts: ${facts.join('; ')}`,
  ].filter(Boolean)
  if (!standing && !known.length) return ''
  return [`- ${person.displayName}${standing && ` (${standing})`}`, ...known].join(' — ')
}
