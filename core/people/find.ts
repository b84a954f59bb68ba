import { StatusError } from '../../common/errors.ts'
import { asWritten, givenName, isOurs, plainName, untitledName } from '../../common/names.ts'
import { isNamesake, mayBe, type PersonProfile, standingOf } from '../../common/people.ts'
import { relationOf } from '../../common/relationships.ts'
import { comparable } from '../../common/text.ts'

/** "mother" and "my mother", but not "my mother's doctor". */
const isCalledBy = (relationship: string, key: string) =>
  comparable(key).endsWith(comparable(relationship)) && isOurs(asWritten(`my ${key}`), relationship)

/** By id, by the whole name with or without accents and titles, or as "my mother". */
function knownAs(people: PersonProfile[], key: string): PersonProfile[] {
  const wanted = comparable(key)
  const ways: ((person: PersonProfile) => boolean)[] = [
    ({ id }) => id === key.trim(),
    ({ name }) => comparable(name) === wanted,
    ({ displayName }) => comparable(displayName) === wanted,
    ({ name }) => untitledName(name) === untitledName(key),
    ({ relationship }) => isCalledBy(relationship, key),
  ]
  for (const isMeant of wanted ? ways : []) {
    const found = people.filter(isMeant)
    if (found.length) return found
  }
  return []
}

const bearersOf = (people: PersonProfile[], firstName: string) =>
  people.filter(({ name }) => plainName(givenName(name)) === plainName(firstName))

/** Fails where several people may be meant. */
export function findPerson(people: PersonProfile[], key: string): PersonProfile | undefined {
  const known = knownAs(people, key)
  return theOne(key, known.length ? known : bearersOf(people, key))
}

/**
 * Whose profile something new belongs on: "my son Jonas" is not the colleague Jonas Weber. `others` have the same
 * name, and are somebody else as far as anybody can tell.
 */
export function findForSaving(people: PersonProfile[], name: string, relationship: string) {
  const known = knownAs(people, name)
  const isSame = (person: PersonProfile) => relationOf(person.relationship) === relationOf(relationship)
  const others = known.length ? known : bearersOf(people, name)
  const fitting = others.filter((person) =>
    known.length ? person.id === name || mayBe(person, relationship) : !relationship || isSame(person),
  )
  const same = relationship ? fitting.filter(isSame) : []
  const person = theOne(name, same.length ? same : fitting)
  return { person, others: person ? [] : others }
}

/** Of several profiles that nothing tells apart, the first. */
function theOne(key: string, found: PersonProfile[]): PersonProfile | undefined {
  const [first, ...others] = found
  if (others.every((other) => plainName(other.name) === plainName(first.name) && !isNamesake(first, other)))
    return first
  const names = found.map(({ displayName }) => displayName)
  const isClear = new Set(names.map(plainName)).size === names.length
  const [choice, advice] = isClear ? [names, 'whole name'] : [found.map(shownPerson), 'id']
  throw new StatusError(409, `Which ${key.trim()}: ${choice.join(' or ')}? Give the ${advice}.`)
}

/** With what tells two people of one name apart. */
export function shownPerson(person: PersonProfile): string {
  const details = [...standingOf(person), `id ${person.id}`].join(', ')
  return `${person.displayName} (${details})`
}
