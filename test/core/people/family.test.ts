import { expect, test } from 'vitest'
import { mentionedPeople } from '../../../common/people/mentioned.ts'
import { findPerson } from '../../../core/people/find.ts'
import { newProfile } from '../../../core/people/profiles.ts'
import { selectPeople } from '../../../core/people/prompt.ts'
import { start } from '../../start.ts'
import { nextRequest } from '../memory/asking.ts'

/** With namesakes, nicknames, and names that are words. */
const FAMILY = [
  { name: 'Jonas Berg', relationship: 'son', notes: 'called Joni', fact: 'Allergic to peanuts' },
  { name: 'Jonas Weber', relationship: 'colleague' },
  { name: 'Mia', relationship: 'daughter' },
  { name: 'Oma Hilde' },
  { name: 'Uncle Bob' },
  { name: 'Karin Berg', relationship: 'mother' },
  { name: 'Elisabeth Berg', relationship: 'wife', fact: 'Everybody calls her Lisa.' },
  { name: 'Lucía Fernández', relationship: 'hermana' },
  { name: 'Anna-Lena Fuchs', relationship: 'niece' },
  { name: 'Dr. Weber', relationship: 'dentist' },
  { name: '田中美亜', relationship: '友人' },
  { name: 'Max Klein', relationship: 'Freund' },
  { name: 'Rose', relationship: 'neighbour' },
  { name: 'Karl Weiss', relationship: 'boss' },
  { name: 'Ben Cole', relationship: 'stepson' },
  { name: 'Jörg Groß', relationship: 'cousin' },
  { name: 'Linda Cole', relationship: 'mother-in-law' },
  { name: 'Frau Sommer', relationship: 'teacher' },
  { name: 'Emily Reed', relationship: 'friend', fact: "The user's friend Emily usually goes by Emmy" },
  { name: 'Pam Reed', relationship: 'friend', fact: 'Her sister goes by Emmy' },
]

const QUESTIONS: [question: string, ...names: string[]][] = [
  ['Is my son allergic to anything?', 'Jonas Berg'],
  ['Was darf mein Sohn nicht essen?', 'Jonas Berg'],
  ['Hat mein Sohn Geburtstag?', 'Jonas Berg'],
  ['Was schenke ich meinem großen Sohn?', 'Jonas Berg'],
  ['My little daughter is ill', 'Mia'],
  ['Mein Kind hat Fieber', 'Jonas Berg', 'Mia', 'Ben Cole'],
  ['Das Zimmer meines Sohnes ist zu klein', 'Jonas Berg'],
  ['What can my kids not eat?', 'Jonas Berg', 'Mia', 'Ben Cole'],
  ['Was koche ich den Kindern?', 'Jonas Berg', 'Mia', 'Ben Cole'],
  ['Que mangent les enfants ?', 'Jonas Berg', 'Mia', 'Ben Cole'],
  ['Oğlum ne yiyemez?', 'Jonas Berg'],
  ['Was darf mein Stiefsohn nicht essen?', 'Ben Cole'],
  ['a present for my mother in law', 'Linda Cole'],
  ['娘の誕生日はいつ？', 'Mia'],
  ['Что нельзя есть моей дочери?', 'Mia'],
  ['Что подарить жене?', 'Elisabeth Berg'],
  ['友人の娘さんに何をあげる？'],
  ['What did Jonas say?', 'Jonas Berg', 'Jonas Weber'],
  ['Write to Jonas Weber', 'Jonas Weber'],
  ['what can mia not eat?', 'Mia'],
  ['wann hat hilde geburtstag?', 'Oma Hilde'],
  ['What does Grandma like?', 'Oma Hilde'],
  ['Hat Oma Husten?', 'Oma Hilde'],
  ['Oma Geburtstag Geschenkideen', 'Oma Hilde'],
  ['Mama Medikamente nicht vergessen', 'Karin Berg'],
  ['Mama Handy kaputt', 'Karin Berg'],
  ['Tell my boss I am ill', 'Karl Weiss'],
  ['Remind me to call my mom Monday', 'Karin Berg'],
  ['Wie ging Omas Apfelkuchen?', 'Oma Hilde'],
  ['omas geburtstag', 'Oma Hilde'],
  ['Is Bob coming on Sunday?', 'Uncle Bob'],
  ["What's mom's number?", 'Karin Berg'],
  ['What can my son Ben eat?', 'Jonas Berg', 'Ben Cole'],
  ['moms birthday', 'Karin Berg'],
  ['my boys need shoes', 'Jonas Berg'],
  ['Was wünscht sich Mama?', 'Karin Berg'],
  ['Wann hat Mutti Geburtstag?', 'Karin Berg'],
  ['Was schenke ich meiner Frau?', 'Elisabeth Berg'],
  ['¿Qué puede comer mi hermana?', 'Lucía Fernández'],
  ['qué le regalo a lucia?', 'Lucía Fernández'],
  ['Wann kommt Anna-Lena?', 'Anna-Lena Fuchs'],
  ['when do I see dr weber', 'Dr. Weber'],
  ['Ruf meinen Zahnarzt an', 'Dr. Weber'],
  ["What's the dentist's number?", 'Dr. Weber'],
  ['Schreib meinem Chef', 'Karl Weiss'],
  ['美亜さんの誕生日はいつ？', '田中美亜'],
  ['田中さんに連絡して', '田中美亜'],
  ['今日の天気は？'],
  ['ruf max an', 'Max Klein'],
  ['was isst joerg nicht', 'Jörg Groß'],
  ["what's emmy's number", 'Emily Reed'],
  ['How do I plant a rose?'],
  ['What will the weather be like?'],
]

test('people are recognised as their family speaks of them', async () => {
  await using bench = await start()
  const { people } = bench.app
  for (const person of FAMILY) people.remember(person, {})
  const known = people.list({})
  for (const [question, ...names] of QUESTIONS) {
    const named = mentionedPeople(known, question).map(({ name }) => name)
    expect.soft(named.sort(), question).toEqual(names.sort())
  }
  expect(await nextRequest(bench, 'What can I cook for Joni?')).toContain('Allergic to peanuts')
  for (const fact of ['Lives in Bonn', 'Lives in Rome']) people.remember({ name: 'Rose', fact }, {})
  expect(await nextRequest(bench, 'Where does Rose live?')).toMatch(
    /the later one holds\.\n.*facts: .*: Lives in Rome; Lives in Bonn/s,
  )
  people.remember({ name: 'Emmeline', phone: '0171 1', fact: 'Has the new number 0171 2' }, {})
  expect(await nextRequest(bench, "What's Emmeline's number?")).toMatch(
    /the later one holds\.\n.*0171 1.*0171 2/s,
  )
})

test.each([
  ['What can Milo eat?', 'Nickname: Milo'],
  ['What can Milo eat?', 'Emil wird von allen Milo genannt'],
  ['What can Milo eat?', 'Grandma calls him Milo.'],
  ['What can Milo eat?', 'le decimos Milo en casa'],
  ['What can Milo eat?', 'Called Milo by his friends'],
  ['What can Milo eat?', 'Has a daughter called Milo'],
  ['what can milo eat', 'everybody says milo'],
  ['Who has our spare key?', 'keeps the spare keys'],
  ['Wer ist allergisch?', 'Hat eine Allergie'],
  ['Who could take photos?', 'Is a photographer'],
  ['wer mag kuerbis', 'Isst gern Kürbis'],
  ['What can my boss eat?', 'Is the user’s boss at the bank'],
])('%s brings Emil along, of whom is known: %s', (question, text) => {
  const facts = [{ id: 'pf_1', text, source: '', confidence: 1, createdAt: 1 }]
  const emil = { ...newProfile({ name: 'Emil Hart', relationship: 'son' }, null), facts }
  const others = ['Ann', 'Ben', 'Cy'].map((name) => newProfile({ name }, null))
  const { mentioned, recent } = selectPeople([...others, emil], question)
  expect([...mentioned, ...recent]).toContain(emil)
})

test.each([
  ['jlien mange des moules ?', true],
  ['can juilen eat mussels', true],
  ['can Jullien eat mussels', true],
  ['can jukien eat mussels', true],
  ['allergies de djulien', true],
  ['Is Julian allergic?', true],
  ['Lucien and Jules eat lions', false],
])('%s may be about Julien: %s', (question, isHe) => {
  const others = ['Ann', 'Ben', 'Cy'].map((name) => newProfile({ name }, null))
  const julien = newProfile({ name: 'Julien Le Goff' }, null)
  const { mentioned, recent } = selectPeople([...others, julien], question)
  expect(mentioned).toEqual([])
  expect(recent.includes(julien)).toBe(isHe)
})

const PARENTS_OF_FOUR = [
  { name: 'Ian', relationship: 'husband' },
  { name: 'Ruth', relationship: 'mother' },
  { name: 'Joan', relationship: 'mother-in-law' },
  { name: 'Opa Karl' },
  { name: 'Sean', relationship: 'father' },
  { name: 'Ella', relationship: 'daughter' },
  { name: 'Finn', relationship: 'son' },
  { name: 'Kevin Marsh', relationship: "Mia and Tilly's dad" },
  { name: 'Theo', relationship: "grandson, Susan's son" },
].map((person) => newProfile(person, null))

test.each([
  // Nobody is the grandmother, so she is that of the children.
  ['Can Grandma have nuts?', 'Joan, Ruth'],
  ['kids are at grandpa', 'Opa Karl'],
  ["Flowers for my husband's mum", 'Ian, Joan'],
  ['what does ians mum like', 'Ian, Joan'],
  ['What does Mum like?', 'Ruth'],
])('%s is about %s', (question, names) => {
  const named = mentionedPeople(PARENTS_OF_FOUR, question).map(({ name }) => name)
  expect(named.sort().join(', ')).toBe(names)
})

test('children who are counted are told of, and somebody is found by whose father or son they are', () => {
  const { mentioned, recent } = selectPeople(PARENTS_OF_FOUR, 'lunch for all 4 kids')
  expect(mentioned).toEqual([])
  expect(recent.map(({ name }) => name)).toEqual(expect.arrayContaining(['Ella', 'Finn']))

  const found = (key: string) => findPerson(PARENTS_OF_FOUR, key)?.name
  expect(["Mia's father", "Susan's son", "Theo's son", "Mia's son"].map(found)).toEqual([
    'Kevin Marsh',
    'Theo',
    undefined,
    undefined,
  ])
})

test.each([
  ['Dr. Weber', 'Dr Weber', 1],
  ['Professor Weiss', 'Prof. Dr. Weiß', 1],
  ['Joe Smith', 'Jo Smith', 2],
  ['Herr Dr. Weber', 'Dr. Weber', 1],
  ['Frau Weber', 'Dr. Weber', 2],
  ['Dr. Anna Schmidt', 'Anna Schmidt', 1],
  ['Oma Hilde', 'Hilde', 1],
  ['Oma Hilde', 'Tante Hilde', 2],
  ['Schwester Klara', 'Klara', 1],
  ['Father Brown', 'my father', 2],
  ['Child Care Center', 'my child', 2],
  ['Son Nguyen', 'my son', 2],
  ['Parent Teacher Association', 'my parents', 2],
  ['Lena', 'my sister Lena', 1],
  ['Lena', "Lena (the user's sister)", 1],
  ['Bella (dog)', "Bella (the family's dog)", 1],
  ['Mom', 'my mother', 1],
  ['Grandma', 'Oma', 1],
  ['José Luis Fernández', 'Jose Luis', 1],
  ['Jürgen Groß', 'Juergen Gross', 1],
  ['Joël Weber', 'Joel Weber', 1],
  ['Anna-Lena Fuchs', 'Anna Lena Fuchs', 1],
  ['Anna-Lena Fuchs', 'Anna', 2],
  ['Dr. med. Klein', 'Doctor Klein', 1],
  ['Schwiegermutter Ingrid', 'my mother in law Ingrid', 1],
  ['美亜', '美亜さん', 1],
  ['Jonas "Joni" Berg', 'Joni', 1],
  ['Anna Schmidt', 'Anna Berg', 2],
  ['Lena', 'Lena Berg', 2],
  ['Tonton Luc', 'Luc', 1],
  ['İpek', 'ipek', 1],
  ['Ayşe Teyze', 'Ayşe', 1],
])('%s and %s are so many people: %i', async (one, other, count) => {
  await using bench = await start()
  for (const name of [one, other]) bench.app.people.remember({ name, fact: `Known as ${name}` }, {})
  expect(bench.app.people.list({})).toHaveLength(count)
})
