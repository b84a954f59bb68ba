/** Many bear the same first name: whom a fact is about, and whom it cannot be about. */

import { relationBeside, roleBeside } from '../../common/people/beside-name.ts'
import { firstName, relationshipOf } from '../../common/people/called-names.ts'
import { calledByTitle, namedIn, nameIn } from '../../common/people/mentioned.ts'
import { asWritten, findName, plainName, type Written } from '../../common/people/names.ts'
import { type PersonProfile, standingOf } from '../../common/people/person.ts'
import { isClose, isRelation } from '../../common/people/relation-words.ts'
import { isSameRelation, mayBecome, relationOf, withoutOur } from '../../common/people/relationships.ts'
import { holdsRelation, speaksOfFamily } from '../../common/people/speaks-of.ts'

/** Whether somebody who is said to be the person's `relationship` can be the one whose name is the same. */
export function mayBe(person: PersonProfile, relationship: string): boolean {
  const was = relationshipOf(person)
  if (!was || !relationship) return true
  // Many bear the same first name, and few a whole one.
  return firstName(person.name) ? mayBecome(was, relationship) : isSameRelation(was, relationship)
}

/** Whom a fact is about: nobody where somebody else may be meant as well. */
export const personMeant = (people: PersonProfile[], fact: string): PersonProfile | undefined =>
  whoseFact(people, fact).person

/** Whom a fact is about, or all whom it may be about. */
export function whoseFact(people: PersonProfile[], fact: string) {
  const { whole, first, rest } = namedIn(people, fact)
  const written = asWritten(fact)
  const named = whole.filter((person) => {
    const { relation, isOther } = saidBeside(written, nameIn(written, person))
    return !isOther && mayBe(person, relation)
  })
  const besideFirstName = (person: PersonProfile) => saidBeside(rest, firstName(person.name))
  const choice = first.filter((person) => {
    const { relation, isOther } = besideFirstName(person)
    return !isOther && (!relation || isSameRelation(relation, relationshipOf(person)))
  })
  if (named.length) return theOneCalled(written, named, choice)
  const [one, other] = choice
  const isSure = one && !other && besideFirstName(one).relation
  return isSure ? { person: one } : { choice: [...choice, ...calledByTitle(people, rest)] }
}

/** Of `others`, the text gives the first name alone. */
function theOneCalled(written: Written, named: PersonProfile[], others: PersonProfile[]) {
  // "Rose" is the daughter who bears no other name, not Aunt Rose.
  const exact = named.filter((person) => nameIn(written, person) === person.name)
  const called = exact.length ? exact : named
  const person = called.find((one) => !mayBeOfRelative(written, one) && !hasOtherRole(written, one))
  if (!person) return { choice: named }
  const nameOf = (one: PersonProfile) => plainName(nameIn(written, one) || firstName(one.name))
  const isUnclear = (other: PersonProfile) =>
    isNamesake(person, other) || (other !== person && !exact.length && nameOf(person) === nameOf(other))
  return [...called, ...others].some(isUnclear) ? { choice: [...named, ...others] } : { person }
}

/** "Jonas (the user's youngest) is ill" is hardly about a colleague who is known as Jonas. */
function mayBeOfRelative(written: Written, person: PersonProfile): boolean {
  const kind = relationOf(relationshipOf(person))
  const isKnown = nameIn(written, person).includes(' ') || holdsRelation(written, kind)
  return !!kind && !isClose(kind) && !isKnown && speaksOfFamily(written)
}

/** "My plumber Bill is expensive" is hardly about a brother Bill. */
function hasOtherRole(written: Written, person: PersonProfile): boolean {
  const role = roleBeside(written, findName(written, nameIn(written, person)))
  const known = plainName([...standingOf(person), person.notes].join(' '))
  return !!role && !!relationshipOf(person) && !person.name.includes(' ') && !known.includes(role)
}

/** Whether two profiles of the same name are certainly those of two people. */
export const isNamesake = (a: PersonProfile, b: PersonProfile): boolean =>
  a !== b && plainName(a.name) === plainName(b.name) && standingOf(a).join() !== standingOf(b).join()

/** Of "my son Jonas", what he is; and whether a surname follows, so that another Jonas is meant. */
function saidBeside(written: Written, name: string) {
  const at = findName(written, name)
  const end = at + plainName(name).length
  return {
    relation: relationBeside(written, at, end),
    isOther: !name.includes(' ') && BEGINS_SURNAME.test(written.text.slice(end)),
  }
}

/** What a text about somebody says that they are: "My son Jonas is ill", "The user's son, 6 years old". */
export function relationIn(text: string, name: string): string {
  const written = asWritten(text)
  const beside = findName(written, name) >= 0 ? saidBeside(written, name).relation : ''
  const [start] = written.text.replace(/^(?:is|ist|es|est) /i, '').split(/[.,;:(]/)
  const who = withoutOur(start)
  return beside || (who !== start && isRelation(who.split(' ').at(-1)!) ? relationOf(who) : '')
}

/** After "Иваном", the end of the name comes first. */
const BEGINS_SURNAME = /^[а-я]{0,2} \p{Lu}/u
