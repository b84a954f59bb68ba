/**
 * Whom a fact is about. Many bear the same first name, so it goes only to somebody
 *
 * - who is called by a name of their own, or by a first name with what they are: "my colleague Tom",
 * - of whom the text says nothing that does not fit: "my son Tom" is no colleague, "Sarah's son Tom" not one's own,
 *   and "Tom Hill" no other Tom,
 * - and who has no namesake.
 *
 * Otherwise the model is told of all who may be meant.
 */

import { isSomebodyElses, isWorkBeside, relationBeside, roleBeside } from '../../common/people/beside-name.ts'
import { firstName, nameKey, relationshipOf } from '../../common/people/called-names.ts'
import { calledByTitle, namedIn, nameIn } from '../../common/people/mentioned.ts'
import { asWritten, findName, plainName, type Written } from '../../common/people/names.ts'
import { type PersonProfile, standingOf } from '../../common/people/person.ts'
import { isClose, isRelation } from '../../common/people/relation-words.ts'
import { isSameRelation, mayBecome, relationOf, withoutOur } from '../../common/people/relationships.ts'
import { holdsRelation, speaksOfFamily } from '../../common/people/speaks-of.ts'

/** Whether somebody who is said to be the person's `relationship` can be the one whose name is the same. */
export function mayBe(person: PersonProfile, relationship: string): boolean {
  const was = relationshipOf(person)
  if (!relationship) return true
  // Many bear the same first name, and few a whole one.
  if (nameKey(person.name).includes(' ')) return !was || mayBecome(was, relationship)
  if (was) return isSameRelation(was, relationship)
  // An accountant Tom may be a colleague or a friend, but hardly the son.
  return !standingOf(person).length || !isClose(relationOf(relationship))
}

/** Whom a fact is about: nobody where somebody else may be meant as well. */
export const personMeant = (people: PersonProfile[], fact: string): PersonProfile | undefined =>
  whoseFact(people, fact).surely[0]

interface Whose {
  /** "Will and Rose are ill" is about both. */
  surely: PersonProfile[]
  /** Where nobody is surely meant, all who may be. */
  perhaps: PersonProfile[]
}

export function whoseFact(people: PersonProfile[], fact: string): Whose {
  const { whole, first, rest } = namedIn(people, fact)
  const written = asWritten(fact)
  const named = whole.filter((person) => {
    const { relation, isOther } = saidBeside(written, nameIn(written, person))
    return !isOther && mayBe(person, relation)
  })
  const besideFirstName = (person: PersonProfile) => saidBeside(rest, firstName(person.name))
  const byFirstName = first.filter((person) => {
    const { relation, isOther } = besideFirstName(person)
    return !isOther && (!relation || isSameRelation(relation, relationshipOf(person)))
  })
  if (named.length)
    return { surely: surelyCalled(written, named, byFirstName), perhaps: [...named, ...byFirstName] }
  const [one, other] = byFirstName
  const isSure =
    one && !other && besideFirstName(one).relation && !isSomebodyElses(rest, firstName(one.name), one)
  return {
    surely: isSure ? [one] : [],
    perhaps: [...new Set([...byFirstName, ...calledByTitle(people, rest)])],
  }
}

/** Of those whom the text names, and of `others` by a first name alone, the ones who can be nobody else. */
function surelyCalled(written: Written, named: PersonProfile[], others: PersonProfile[]): PersonProfile[] {
  // "Rose" is the daughter who bears no other name, not Aunt Rose.
  const exact = named.filter((person) => nameIn(written, person) === person.name)
  const called = exact.length ? exact : named
  const nameOf = (one: PersonProfile) => plainName(nameIn(written, one) || firstName(one.name))
  const isAlone = (person: PersonProfile) =>
    ![...called, ...others].some(
      (other) =>
        isNamesake(person, other) ||
        (other !== person &&
          nameOf(person) === nameOf(other) &&
          (!exact.length || fitsBetter(written, nameOf(person), other, person))),
    )
  // "Lukas, Kate's son" is one's own where Kate is the wife.
  const isOfPartner = (person: PersonProfile) =>
    called.some((one) => one !== person && relationOf(relationshipOf(one)) === 'partner')
  // Of several profiles that nothing tells apart, the first.
  const isFirst = (person: PersonProfile) =>
    called.find((other) => nameOf(other) === nameOf(person)) === person
  return called.filter(
    (person) =>
      isFirst(person) &&
      isAlone(person) &&
      (isOfPartner(person) || !isSomebodyElses(written, nameIn(written, person), person)) &&
      !mayBeOfRelative(written, person) &&
      !hasOtherRole(written, person),
  )
}

/** "My friend Tom" and "Tom from Acme" are hardly the son who is called just so, but rather Tom Reed. */
function fitsBetter(written: Written, name: string, other: PersonProfile, person: PersonProfile): boolean {
  const { relation } = saidBeside(written, name)
  const isSaidToBe = (one: PersonProfile) =>
    (!!relation && isSameRelation(relation, relationshipOf(one))) || isWorkBeside(written, name, one)
  return isSaidToBe(other) && !isSaidToBe(person)
}

/** "Jonas (the user's youngest) is ill" is hardly about a colleague who is known as Jonas. */
function mayBeOfRelative(written: Written, person: PersonProfile): boolean {
  const kind = relationOf(relationshipOf(person) || standingOf(person).join())
  const isKnown = nameIn(written, person).includes(' ') || holdsRelation(written, kind)
  return !!kind && !isClose(kind) && !isKnown && speaksOfFamily(written)
}

/** "My plumber Bill is expensive" is hardly about a brother Bill. */
function hasOtherRole(written: Written, person: PersonProfile): boolean {
  const role = roleBeside(written, findName(written, nameIn(written, person)))
  const standing = relationshipOf(person) || standingOf(person).join()
  const known = plainName([...standingOf(person), person.notes].join(' '))
  return !!role && !!standing && !person.name.includes(' ') && !known.includes(role)
}

/** Whether two profiles of the same name are certainly those of two people. */
export const isNamesake = (a: PersonProfile, b: PersonProfile): boolean =>
  a !== b && plainName(a.name) === plainName(b.name) && standingOf(a).join() !== standingOf(b).join()

/** Of "my son Jonas", what he is; and whether more of a name stands there, so that another Jonas is meant. */
function saidBeside(written: Written, name: string) {
  const at = findName(written, name)
  const end = at + plainName(name).length
  const [before, after] = [written.text.slice(0, at), written.text.slice(end)]
  return {
    relation: relationBeside(written, at, end),
    isOther: !name.includes(' ') && (GOES_ON.test(after) || IS_SECOND_HALF.test(before)),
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

/** "Karl Weber", "Karl-Heinz". After "Иваном", the end of the name comes first. */
const GOES_ON = /^(?:[а-я]{0,2} |-)\p{Lu}/u
/** "Anna-Marie" is not Marie. */
const IS_SECOND_HALF = /\p{L}-$/u
