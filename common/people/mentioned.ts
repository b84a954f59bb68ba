/**
 * Whom a text speaks of. Somebody is meant by
 *
 * - each name that they go by (`called-names.ts`, `nicknames.ts`), where it stands as a word of its own (`names.ts`).
 *   "Will" and "Rose" are words as well: what stands beside them decides (`name-words.ts`).
 * - their first name, but "Anna Schmidt" names no other Anna.
 * - a title and the surname: "Frau Schmidt".
 * - what they are to the person: "my brother", "my accountant" (`speaks-of.ts`, `relation-words.ts`).
 *
 * Many may be meant, and nothing is lost by telling of all. Where a fact is to be saved it must be one:
 * see `core/people/whose-fact.ts`.
 */
import { callNames, firstName, isPolitelyNamed, relationshipOf } from './called-names.ts'
import { asWritten, findName, plainName, titledNames, type Written } from './names.ts'
import type { PersonProfile } from './person.ts'
import { relationsIn } from './relationships.ts'
import { speaksOf, speaksOfJob } from './speaks-of.ts'

/** The people whom a text names: by any name they go by, as "Frau Schmidt" or as "my brother". */
export function mentionedPeople(people: PersonProfile[], text: string): PersonProfile[] {
  const { whole, first, rest } = namedIn(people, text)
  const named = new Set([...whole, ...first, ...calledByTitle(people, rest)])
  return people.filter(
    (person) =>
      named.has(person) ||
      relationsIn(relationshipOf(person)).some((relation) => speaksOf(rest, relation)) ||
      speaksOfJob(rest, person.role),
  )
}

/** "Frau Schmidt"; nobody where several bear the surname. */
export const calledByTitle = (people: PersonProfile[], text: Written): PersonProfile[] =>
  titledNames(text).flatMap((surname) => {
    const bearers = people.filter(({ name }) => ` ${plainName(name)}`.endsWith(` ${surname}`))
    return bearers.length === 1 ? bearers : []
  })

/** By which of their names a text calls somebody. */
export const nameIn = (written: Written, person: PersonProfile): string =>
  callNames(person).find((name) => findName(written, name) >= 0) ?? ''

/** Who is named by a name of their own, who by a first name alone, and the text without whole names. */
export function namedIn(people: PersonProfile[], text: string) {
  let rest = asWritten(text)
  const names = new Map(people.map((person) => [person, nameIn(rest, person)]))
  // "Anna Schmidt" names no other Anna.
  for (const name of names.values()) if (name.includes(' ')) rest = without(rest, name)
  const whole = people.filter((person) => {
    const name = names.get(person)!
    return name.includes(' ') || findName(rest, name) >= 0
  })
  const first = people.filter(
    (person) =>
      !names.get(person) &&
      (findName(rest, firstName(person.name)) >= 0 || isPolitelyNamed(rest.text, person.name)),
  )
  return { whole, rest, first }
}

const without = (written: Written, name: string): Written => {
  const wanted = plainName(name)
  const at = written.plain.indexOf(wanted)
  if (at < 0) return written
  const cut = (from: string) => `${from.slice(0, at)}…${from.slice(at + wanted.length)}`
  return without({ words: cut(written.words), text: cut(written.text), plain: cut(written.plain) }, name)
}
