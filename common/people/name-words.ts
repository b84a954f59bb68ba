/**
 * Names that are words as well: "What will the weather be like?" does not mean Will. How such a word is written, and
 * what stands beside it, tells.
 */
import type { Written } from './names.ts'
import { FUNCTION_WORDS, MONTHS, MOSTLY_NAMES, WORDS } from './names-that-are-words.ts'

/** Such a word in its place, with the text around it in lower case. */
interface Place {
  name: string
  before: string
  after: string
  /** Or in capitals throughout, which tell nothing either. */
  isLowerCase: boolean
  written: Written
  at: number
}

/** The first of these signs that is there decides whether somebody is meant. */
const SIGNS: [isThere: (place: Place) => boolean, isSomebody: boolean][] = [
  // "Tell my sister that he's late" names no He.
  [({ name, isLowerCase }) => isLowerCase && FUNCTION_WORDS.has(name), false],
  // "ask rose", "what can rose not eat?"
  [({ before }) => IS_SPOKEN_TO.test(before), true],
  [({ before, after }) => ASKS_ABOUT_SOMEBODY.some((asked) => asked.test(`${before} _${after}`)), true],
  // "the rose", "a rose"; but "eine Karte an Rose", "I think that Rose is ill"
  [({ before, isLowerCase }) => IS_THING.test(before) || (isLowerCase && IS_ANY.test(before)), false],
  // "Rose's birthday", "Mias Geburtstag"
  [({ after }) => OWNS.test(after), true],
  // "max. 5", "ein böser Wolf", "since May"
  [({ after }) => IS_SHORT_FOR_A_WORD.test(after), false],
  [
    ({ written, at }) => IS_SUCH_A_THING.test(written.text.slice(Math.max(0, at - BESIDE), at).trimEnd()),
    false,
  ],
  [({ name, before, after }) => MONTHS.has(name) && isDate(before, after), false],
  // "dinner ideas for max"
  [isMostlyName, true],
  // "penny hates coriander"; but "may works for me"
  [({ name, before, after }) => !before && !MONTHS.has(name) && DOES.test(after), true],
  [({ isLowerCase }) => isLowerCase, false],
  // "Does she like Rose?", "Rose plays the violin"; but "Rose petals will do", "Will Fred come?"
  [
    ({ before, name, written, at }) =>
      !BEGINS_SENTENCE.test(before) || SPEAKS_OF_SOMEBODY.test(written.text.slice(at + name.length)),
    true,
  ],
]

/** How many characters are looked at on either side. */
const BESIDE = 40

const OWNS = /^['’]?s\b/
const IS_SPOKEN_TO =
  /(?:^| )(?:ask|tell|invite|frag|frage|sag)$|(?:^(?:please |bitte )?|remind me to )(?:call|text|email|phone|message|ring|remind|thank|ruf|schreib)$/
const IS_THING =
  /(?:^| )(?:the|my|your|his|her|our|their|this|some|any|no|der|die|das|dem|den|des|(?:[dms]?eine?|keine?)[mnrs]?|im|am|ins|vom|zum|zur|les?|la|el|una?|il|\d[\d.,]*)$/
const IS_ANY = /(?:^| )(?:an?|that)$/
/** "ein böser Wolf"; English has "my friend Will", too. */
const IS_SUCH_A_THING = /(?:^| )(?:de[mnrs]|die|das|[dms]?eine?[mnrs]?) \p{Ll}+e[mnrs]?$/u
const IS_SHORT_FOR_A_WORD = /^\. ?\d/
const IS_DATE_BEFORE =
  /(?:^| )(?:in|on|since|until|till|by|of|from|through|during|before|after|early|mid|late|last|next|every|each|seit|bis|ab|anfang|mitte|ende|\d+\.?)$/
const IS_DATE_AFTER = /^(?:,? \d| \(\d{4}\))/
const OTHER_MONTH =
  '(?:january|february|march|april|june|july|august|september|october|november|december|januar|februar|märz|juli|oktober|dezember)'
/** "April, May and June" */
const IS_AMONG_MONTHS = [
  new RegExp(`(?:^| )${OTHER_MONTH}(?:,|,? (?:to|and|or|und|oder|bis|through)| ?[-–/])$`),
  new RegExp(`^(?:,|,? (?:to|and|or|und|oder|bis|through)| ?[-–/]) ?${OTHER_MONTH}\\b`),
]
const BEGINS_SENTENCE = /(?:^|[.!?:;…•"“„»(*\-–—])$/
/** What people do, and things seldom. */
const VERBS =
  'arrive believe call come cook dance drink drive eat enjoy feel go hate hear know learn like live love need play ' +
  'prefer read ride say sing sleep speak study swim teach think travel visit want wear work write'
const anyOf = (words: string) => words.replaceAll(' ', '|')
const OTHER_VERBS =
  'ask become bring buy collect dislike finish get give grow help keep leave lose make marry meet move own run see sell ' +
  'start stay support take talk tell turn use watch weigh win'
/** "Plays", "goes", "studies" */
const oneDoes = (verbs: string) =>
  verbs
    .replace(/(?<=[^aeiou])y\b/g, 'ie')
    .replace(/(?:o|ch|sh)\b/g, '$&e')
    .replace(/\b(?= |$)/g, 's')
/** "Playing", "driving" */
const doing = (verbs: string) => verbs.replace(/(?<!e)e\b/g, '').replace(/\b(?= |$)/g, 'ing')
/** "Rose wohnt", "Rosa vive" */
const FOREIGN_VERBS =
  'wohnt lebt arbeitet mag liebt hasst braucht bekommt nimmt möchte kommt sagt isst frisst trinkt spricht heißt spielt ' +
  'geht fährt lernt studiert schläft schwimmt verträgt ' +
  'vive bebe quiere odia adora prefiere juega trabaja estudia habla viene ' +
  'vit mange boit aime adore déteste préfère habite joue travaille étudie parle vient veut'
/** So also a word without a capital begins a sentence as a name: "penny hates coriander" */
const DOES = new RegExp(`^ (?:${anyOf(`${oneDoes(VERBS)} ${FOREIGN_VERBS}`)})(?!\\p{L})`, 'u')
/** "Started" and "moved", but not "need" */
const ONE_DID = `\\p{Ll}+[^\\P{L}e]ed|${anyOf(
  'became began bought broke brought built came caught did fell felt forgot found gave got grew had kept knew left lost ' +
    'made met ran said sang sat saw sent slept sold spent spoke swam taught thought told took was went won wore wrote',
)}`
/** What stands after a name that begins a sentence, and seldom after a verb or a thing. */
const SPEAKS_OF_SOMEBODY = new RegExp(
  `^(?:$|[,.?!:;)…]| \\(| (?:&|a(?= (?:\\d|\\p{L}+é))|from work|can not|can['’]t|doesn['’]t|isn['’]t|won['’]t|${ONE_DID}|${anyOf(
    `${oneDoes(`${VERBS} ${OTHER_VERBS}`)} ${FOREIGN_VERBS} ` +
      'and or also now is has does can cannot could may might must should will would ' +
      'und oder ist war hat hatte kann sagte darf è es está no tiene come ne est va',
  )})(?!\\p{L}))`,
  'u',
)

/** "La mia casa bianca": many of them are words there. Not "es", "du" and "des", which are German, too. */
const IS_ROMANCE =
  /(?:^|[ '’])(?:il|lo|la|le|les|gli|di|che|è|non|con|un|una|une|et|del|della|el|los|las|de|que|por|en|y|mi|tu|se|dove|cosa|sono|ho)(?= )/
const IS_MAXIMUM =
  /^ (?:\d|out\b|rent\b|budget|cost|distance|speed|volume|size|length|width|height|weight|number|amount|value|price|temp)/

const ASKS =
  '(?:can|could|does|did|do|is|was|has|had|should|would|kann|darf|soll|hat|ist|war|mag|möchte|puede|tiene|es)'
const OF_PEOPLE = `(?:get home|${anyOf(
  `${VERBS} ${doing(VERBS)} allergic vegan vegetarian born free busy ill sick geburtstag allergisch essen ` +
    'trinken wohnen kommen geboren krank comer alérgico alérgica',
)})`
/** The name, in whose place a sign stands, alone or among others: "will, rose and kate" */
const AND = '(?:,|,? (?:and|und|y|et|&))'
const SOMEBODY = `(?:\\p{L}+${AND} ){0,4}_(?:${AND} \\p{L}+){0,4}`
const GOES_ON =
  '(?:$|[?.!,]| (?:on|at|am|um|this|tomorrow|today|tonight|gern|morgen|heute|from|von)(?!\\p{L}))'
/** What is asked of people alone. */
const ASKS_ABOUT_SOMEBODY = [
  `${ASKS} ${SOMEBODY} (?:(?:not|still|nicht|heute|no|keine?n?) )?${OF_PEOPLE}`,
  `(?:how old is|wie alt ist|wo wohnt|was isst|was mag|puede comer|le gusta a|le regalo a|schenke ich|pick up) ${SOMEBODY}${GOES_ON}`,
  `(?:gift|present|idea|card|cook|dinner|lunch|coffee|meeting|appointment|party|geschenk|geschenkidee|koche ich|essen|treffen|termin)s? (?:for|with|für|mit) ${SOMEBODY}${GOES_ON}`,
  `(?:for|für|pour|para) ${SOMEBODY} (?:kochen|backen|kaufen|mitbringen|cuisiner)`,
  `(?:get|buy|give) ${SOMEBODY} for (?:christmas|(?:his|her|their) birthday)`,
  `(?:give|send|show|bring|gib|schick|zeig) ${SOMEBODY} (?:the|my|our|den|die|das|mein(?:e[nmrs]?)?|unsere?n?)`,
  '_ (?:is|ist) (?:allergic|vegan|vegetarian|allergisch|vegetarisch)',
  '_ (?:birthday|geburtstag|allerg(?:y|ies|ien?))',
].map((pattern) => new RegExp(`(?:^| )${pattern}(?!\\p{L})`, 'u'))
/** Whoever gives a capital to a word within a sentence would give one to a name, too. */
const HAS_CAPITALS = /[\p{Ll}\d,'’] \p{Lu}(?!['’ ])/u

export const isWord = (name: string): boolean => WORDS.has(name)

/** Whether such a word names somebody in this place of a text. */
export function meansSomebody(written: Written, at: number, end: number): boolean {
  const { text, words } = written
  const place = {
    name: words.slice(at, end),
    before: words.slice(Math.max(0, at - BESIDE), at).trimEnd(),
    after: words.slice(end, end + BESIDE),
    isLowerCase: text[at] === words[at] || text === text.toUpperCase(),
    written,
    at,
  }
  return SIGNS.find(([isThere]) => isThere(place))?.[1] ?? false
}

function isMostlyName({ name, after, isLowerCase, written: { text, words } }: Place): boolean {
  if (!MOSTLY_NAMES.has(name) || IS_ROMANCE.test(words)) return false
  if (name === 'max' && IS_MAXIMUM.test(after)) return false
  return !isLowerCase || !HAS_CAPITALS.test(text)
}

const isDate = (before: string, after: string) =>
  IS_DATE_BEFORE.test(before) ||
  IS_DATE_AFTER.test(after) ||
  IS_AMONG_MONTHS[0].test(before) ||
  IS_AMONG_MONTHS[1].test(after)
