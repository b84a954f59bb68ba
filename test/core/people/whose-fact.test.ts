import { expect, test } from 'vitest'
import type { PersonProfile } from '../../../common/people/person.ts'
import { newProfile } from '../../../core/people/profiles.ts'
import { personMeant } from '../../../core/people/whose-fact.ts'

const known = (...people: [name: string, relationship?: string][]) =>
  people.map(([name, relationship = '']) => newProfile({ name, relationship }, null))

test.each<[string, PersonProfile[], number | null]>([
  ['Jonas Weber is allergic to nuts', known(['Jonas Weber', 'colleague']), 0],
  ['Jonas is allergic to nuts', known(['Jonas Weber', 'colleague']), null],
  ['My son Jonas is allergic to nuts', known(['Jonas Weber', 'colleague']), null],
  ["The user's colleague Jonas is allergic", known(['Jonas Weber', 'colleague']), 0],
  ['Son Jonas is allergic to nuts', known(['Jonas', 'colleague']), null],
  ['Jonas is allergic to nuts', known(['Jonas', 'colleague'], ['Jonas', 'son']), null],
  ['Mein Sohn Jonas verträgt keine Nüsse', known(['Jonas', 'colleague'], ['Jonas', 'son']), 1],
  ['Jonas, my son, is allergic', known(['Jonas Weber', 'colleague'], ['Jonas', 'Sohn']), 1],
  ["Jonas, my son's teacher, is allergic", known(['Jonas', 'teacher']), 0],
  ['Jonas from work is allergic', known(['Jonas', 'son'], ['Jonas Weber', 'colleague']), 1],
  ["Jonas, the user's 6-year-old son, is allergic", known(['Jonas', 'son'], ['Jonas', 'teacher']), 0],
  ['User has a son named Jonas who is allergic', known(['Jonas', 'colleague']), null],
  ["The user's son is called Jonas and allergic", known(['Jonas', 'colleague'], ['Jonas', 'son']), 1],
  ["Jonas (the user's youngest) is allergic", known(['Jonas', 'colleague']), null],
  ['My kid Jonas is allergic', known(['Jonas', 'colleague']), null],
  ['El hijo del usuario, Jonas, es alérgico', known(['Jonas', 'colleague']), null],
  ['My daughter Mia has met Jonas', known(['Jonas', 'colleague'], ['Mia', 'daughter']), 1],
  ['Jonas and his sister are allergic', known(['Jonas', 'son']), 0],
  ['Lena has a son named Jonas', known(['Jonas', 'son']), null],
  ["Lena's son Jonas is allergic", known(['Jonas', 'son']), null],
  ['Jonas Berg is allergic', known(['Jonas', 'son']), null],
  ['Karl-Heinz and Anna-Marie are ill', known(['Opa Karl'], ['Marie', 'daughter']), null],
  ['My wife Lena is vegan', known(['Lena', 'girlfriend']), 0],
  ['My friend Anna Schmidt moved', known(['Anna Schmidt', 'colleague']), 0],
  ['My new neighbour Anna Schmidt is vegan', known(['Anna Schmidt', 'teacher']), null],
  ['Mi hija Lucia es alérgica', known(['Lucía', 'colega'], ['Lucía', 'hija']), 1],
  ['У моего сына Ивана аллергия', known(['Иван', 'коллега']), null],
  ['Мой сын Иван не ест рыбу', known(['Иван', 'коллега'], ['Иван', 'сын']), 1],
  ['娘の美亜はナッツアレルギー', known(['美亜', '友人']), null],
  ['娘の美亜はナッツアレルギー', known(['美亜', '娘']), 0],
  ['Prefers trains; will not fly', known(['Will']), null],
  ['Rose is vegetarian', known(['Tante Rose'], ['Rose', 'daughter']), 1],
  ['Hilde is ill', known(['Tante Hilde'], ['Oma Hilde']), null],
  ['Joan is ill', known(['Grandma Joan'], ['Joan Miller', 'colleague']), null],
  ['Grandma Joan has met Ben', known(['Grandma Joan'], ['Ben Turner', 'boss']), 0],
  ['My stepson Ben is ill', known(['Ben', 'boss'], ['Ben Cole', 'stepson']), 1],
  ['My son Ben is ill', known(['Ben', 'stepson']), 0],
  ['My mother in law Linda is ill', known(['Linda Cole', 'mother-in-law']), 0],
  ['Meine Frau Anna ist krank', known(['Anna', 'Kollegin'], ['Anna Sommer', 'Frau']), 1],
  ['Frau Anna Sommer ist krank', known(['Anna Sommer', 'Kollegin']), 0],
  ['My dog Max is ill', known(['Max', 'friend']), null],
  ["The user's boat is called Rose", known(['Rose', 'daughter']), null],
  ['My plumber Bill is expensive', known(['Bill', 'brother']), null],
  ['My plumber Bill is expensive', known(['Bill', 'plumber']), 0],
  ["The user's name is Bill", known(['Bill', 'brother']), null],
  ['My little Rose is ill', known(['Rose', 'daughter']), 0],
  ['Die Mutter des Nutzers heißt Heide', known(['Heide', 'Mutter']), 0],
  ['My boss is now Jonas', known(['Jonas', 'son']), null],
  ['My colleague Kim is ill', known(['Kim', 'boss'], ['Kim Lee', 'friend and colleague']), 1],
  ['Anna and Ben are ill', known(['Ben'], ['Anna']), 0],
])('%s: whose fact it is among %j', (fact, people, at) => {
  expect(personMeant(people, fact)).toBe(at === null ? undefined : people[at])
})
