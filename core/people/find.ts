import { StatusError } from '../../common/errors.ts'
import { callNames, isAlike, isShortFor, nameKey, relationshipOf } from '../../common/people/called-names.ts'
import { calledPeople } from '../../common/people/mentioned.ts'
import { asWritten, findName, plainName } from '../../common/people/names.ts'
import { type PersonProfile, standingOf } from '../../common/people/person.ts'
import { isClose, isRelation } from '../../common/people/relation-words.ts'
import {
  IS_FIRST_NAME,
  isSaidOfOwner,
  isSameRelation,
  mayBecome,
  relationNamed,
  relationOf,
  withoutOur,
} from '../../common/people/relationships.ts'
import { comparable } from '../../common/text.ts'

const IS_OVER = /^(?:ex|former)\b/i

/** "mother", "my mother" and "Mom", but not "my mother's doctor". */
function isCalledBy(relationship: string, key: string): boolean {
  if (!relationship || IS_FIRST_NAME.test(comparable(key))) return false
  const who = withoutOur(comparable(key))
  const isSame =
    isRelation(who) && relationOf(who) === relationOf(relationship) && !IS_OVER.test(relationship)
  return who === comparable(relationship) || isSame || isSaidOfOwner(relationship, key)
}

/** By id, by a name that they go by, or as "my mother". */
function knownAs(people: PersonProfile[], key: string): PersonProfile[] {
  const wanted = comparable(key)
  const plain = nameKey(key)
  const ways: ((person: PersonProfile) => boolean)[] = [
    ({ id }) => id === key.trim(),
    ({ name }) => comparable(name) === wanted,
    (person) => callNames(person).some((name) => nameKey(name) === plain),
    (person) => isCalledBy(relationshipOf(person), key),
  ]
  for (const isMeant of wanted ? ways : []) {
    const found = people.filter(isMeant)
    if (found.length) return found
  }
  return []
}

/** Whether a name is the other's beginning, as "Anna" is of "Anna Schmidt", and not of "Anna-Lena". */
export const begins = (name: string, whole: string): boolean =>
  nameKey(whole).startsWith(`${nameKey(name)} `) && !plainName(whole).startsWith(`${plainName(name)}-`)

/**
 * Whom a part of a name may mean: those whose name begins with it. "Schmidt" also ends the names of a whole family, which
 * may be meant as well as Schmidt Optik; but "Martin" is Martin Berg, though there is a Lisa Martin.
 */
export function perhapsCalled(people: PersonProfile[], part: string): PersonProfile[] {
  const first = people.filter(({ name }) => begins(part, name))
  const last = people.filter(({ name }) => nameKey(name).endsWith(` ${nameKey(part)}`))
  return last.length > 1 ? [...first, ...last] : first
}

/** Fails where several people may be meant. */
export function findPerson(people: PersonProfile[], key: string): PersonProfile | undefined {
  const known = knownAs(people, key)
  const found = known.length ? known : perhapsCalled(people, key)
  const same = found.filter(isSameTo(relationshipOf({ name: key, relationship: '' })))
  return theOne(key, same.length ? same : found)
}

/** Also by the family name, as "Mr Evans", or the job, as "my accountant". Nobody is deleted by that. */
export const findToRead = (people: PersonProfile[], key: string): PersonProfile | undefined =>
  findPerson(people, key) ??
  theOne(
    key,
    people.filter(
      ({ name, role }) => isAlike(key, name) || (role && comparable(role) === withoutOur(comparable(key))),
    ),
  )

const isSameTo = (relationship: string) => (person: PersonProfile) =>
  !!relationship && isSameRelation(relationshipOf(person), relationship)

/** Whether somebody who is said to be the person's `relationship` can be the one whose name is the same. */
function mayBe(person: PersonProfile, relationship: string): boolean {
  const was = relationshipOf(person)
  if (!relationship) return true
  // Many bear the same first name, and few a whole one.
  if (nameKey(person.name).includes(' ')) return !was || mayBecome(was, relationship)
  if (was) return isSameRelation(was, relationship)
  // An accountant Tom may be a colleague or a friend, but hardly the son.
  return !standingOf(person).length || !isClose(relationOf(relationship))
}

/** What is said of somebody beside the name. */
interface Said {
  relationship: string
  /** The company and the job, as far as they are given. */
  work: string[]
}

/**
 * Whose profile something new belongs on: "my son Jonas" is not the colleague Jonas Weber. `others` bear the same
 * name, or nearly, and are somebody else as far as anybody can tell.
 */
export function findForSaving(people: PersonProfile[], name: string, said: Said) {
  const known = knownAs(people, name)
  // "Our dog trainer" is no dog called Trainer.
  const isJob = known.some((person) => comparable(person.relationship) === withoutOur(comparable(name)))
  const relationship = said.relationship || (isJob ? '' : relationshipOf({ name, relationship: '' }))
  const isSame = isSameTo(relationship)
  const longer = people.filter((person) => begins(name, person.name))
  const shorter = people.filter((person) => begins(person.name, name))
  const isSaidToBe = (person: PersonProfile) =>
    isSame(person) || (mayBe(person, relationship) && worksSo(person, said.work))
  const choices = [
    // "Tom from Acme" is rather Tom Reed, who works there, than the son who is called just so.
    known.filter(isSaidToBe),
    longer.filter(isSaidToBe),
    known.filter((person) => person.id === name || mayBe(person, relationship)),
    relationship ? [] : perhapsCalled(people, name),
    // Two colleagues may be called Tom, but hardly two sons.
    shorter.filter((person) => isClose(relationOf(relationship)) && isSame(person)),
  ]
  const fitting = choices.find(({ length }) => length) ?? []
  const same = fitting.filter(isSame)
  const person = theOne(name, same.length ? same : fitting, ', or the relationship of somebody new')
  if (person) return { person, others: [] }
  const twins = people.filter(
    (other) =>
      (isAlike(name, other.name) && mayBe(other, relationship)) ||
      isToldOf(other, name) ||
      // "Karin, mother" may well be the "Mom" of before, and "Katie, wife" is hardly a second wife.
      (isSame(other) &&
        !IS_OVER.test(other.relationship) &&
        (!!relationNamed(other.name) || isOnlyOne(relationship) || isShortFor(name, other.name))),
  )
  // "Nana" may be one's own mother.
  const meant = relationNamed(name) ? calledPeople(people, asWritten(name)) : []
  const others = [...known, ...longer, ...shorter, ...twins, ...meant.filter((one) => !isSame(one))]
  return { person, others: [...new Set(others)] }
}

/** "Called Bear" may tell a nickname, and so may any fact in which Emily is Emmy. */
function isToldOf({ name: whole, notes, facts }: PersonProfile, name: string): boolean {
  const told = asWritten([notes, ...facts.map(({ text }) => text)].join('\n'))
  const [beginning, other] = [name, whole].map((one) => nameKey(one).slice(0, 2))
  return findName(told, beginning === other ? name : `called ${name}`) >= 0
}

const worksSo = ({ org, role }: PersonProfile, work: string[]) =>
  [org, role].some((known) => known && work.some((one) => comparable(one) === comparable(known)))

const isOnlyOne = (relationship: string) => /^(?:partner|mother|father)$/.test(relationOf(relationship))

/** Of several profiles that nothing tells apart, the first; nobody where something does. */
export function onlyOne([first, ...others]: PersonProfile[]): PersonProfile | undefined {
  const whoIs = (person: PersonProfile) => [plainName(person.name), ...standingOf(person)].join()
  return others.every((other) => whoIs(other) === whoIs(first)) ? first : undefined
}

/** Fails where several people may be meant. */
function theOne(key: string, found: PersonProfile[], orElse = ''): PersonProfile | undefined {
  const person = onlyOne(found)
  if (person || !found.length) return person
  const names = found.map(({ displayName }) => displayName)
  const isClear = new Set(names.map(plainName)).size === names.length
  const [choice, advice] = isClear ? [names, 'whole name'] : [found.map(shownPerson), 'id']
  throw new StatusError(409, `Which ${key.trim()}: ${choice.join(' or ')}? Give the ${advice}${orElse}.`)
}

/** With what tells two people of one name apart. */
export function shownPerson(person: PersonProfile): string {
  const details = [...standingOf(person), `id ${person.id}`].join(', ')
  return `${person.displayName} (${details})`
}
