/**
 * Whom a fact is about where the model has not said so. A wrong place costs much, so it goes by itself only to somebody
 *
 * - whose whole name, of several words, stands in it: "The report goes to Mark Ellis",
 * - or with whose name it begins, alone or behind what they are: "Anna prefers tea", "My wife Anna and Ben are ill".
 *
 * Where "from the gym" follows, or somebody else bears that name, the model is told of all who may be meant.
 */
import { callNames, firstName, relationshipOf } from '../../common/people/called-names.ts'
import { calledPeople } from '../../common/people/mentioned.ts'
import { asWritten, findName, plainName } from '../../common/people/names.ts'
import type { PersonProfile } from '../../common/people/person.ts'
import { isRelation } from '../../common/people/relation-words.ts'
import { isSameRelation, withoutOur } from '../../common/people/relationships.ts'
import { onlyOne, perhapsCalled } from './find.ts'

const AND = / (?:and|und|y|et|&) /
/** "Darren from the gym", "Bill (plumber)", "Eva, our neighbour", "Tom Hanks" */
const SAYS_WHICH =
  /^(?:[,-]| ?[(（]| \p{Lu}\p{Ll}| (?:from|at|of|in|with|the|my|our|who|vo[mn]|aus|bei|der|die|del?|la|el|du)(?!\p{L}))/u
/** "Best friend", "großer Sohn" */
const ONE_WORD = /^\p{Ll}+ (?=[\p{L}-]+$)/u
/** "Jack's teacher is Mrs Bright", "Toms Frau ist krank" */
const OWNS = /^(?:['’]s?|s) ([\p{L}-]+)/u

interface Whose {
  /** "Will and Rose are ill" is about both. */
  surely: PersonProfile[]
  /** All who may be meant. */
  perhaps: PersonProfile[]
}

export function whoseFact(people: PersonProfile[], fact: string): Whose {
  const called = calledPeople(people, asWritten(fact))
  const surely = called.filter(({ name }) => name.includes(' ') && theOneCalled(called, fact, name))
  const names = called.flatMap(namesOf)
  for (const piece of fact.split(AND)) {
    const name = names.find((one) => saidBefore(piece, one) !== undefined)
    const person = name && theOneCalled(called, piece, name)
    if (!person) break
    surely.push(person)
    // "Tom likes pizza and Rose wine" is about Tom alone.
    if (!plainName(piece).endsWith(plainName(name))) break
  }
  // "Mark prefers tea" may be about Mark, and "Mark the bins on Friday" is not.
  const first = [...new Set(people.flatMap(namesOf))].filter((one) => saidBefore(fact, one) === '')
  const perhaps = first.flatMap((one) => [...bearersOf(people, one), ...perhapsCalled(people, one)])
  return { surely: [...new Set(surely)], perhaps: [...new Set([...called, ...perhaps])] }
}

/** What a fact says of somebody before the name with which it begins: "son" in "My son Jonas is ill". */
export function saidBefore(fact: string, name: string): string | undefined {
  const written = asWritten(fact)
  const at = findName(written, name, anyMeaning)
  const said = withoutOur(written.text.slice(0, Math.max(0, at))).trim()
  return at >= 0 && (!said || isRelation(said.replace(ONE_WORD, ''))) ? said : undefined
}

/** Nobody where several bear the name, or what stands beside it does not fit. */
function theOneCalled(people: PersonProfile[], fact: string, name: string): PersonProfile | undefined {
  const written = asWritten(fact)
  const at = findName(written, name, anyMeaning)
  const after = written.text.slice(at + plainName(name).length)
  if (at < 0 || SAYS_WHICH.test(after) || isRelation(OWNS.exec(after)?.[1] ?? '')) return
  const said = written.text.slice(0, at).trim().split(' ').at(-1)!
  const bearers = bearersOf(people, name)
  if (isRelation(said))
    return onlyOne(bearers.filter((person) => isSameRelation(said, relationshipOf(person))))
  const person = onlyOne(bearers)
  // Many bear the same first name.
  return person && firstName(person.name) !== plainName(name) ? person : undefined
}

/** Those who are called just so. */
export const bearersOf = (people: PersonProfile[], name: string): PersonProfile[] =>
  people.filter((person) => namesOf(person).some((one) => plainName(one) === plainName(name)))

/** Whether the fact speaks of them at all is known by then. */
const anyMeaning = () => true
const namesOf = (person: PersonProfile) => [...callNames(person), firstName(person.name)]
