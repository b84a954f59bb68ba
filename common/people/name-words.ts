/**
 * Names that are words as well: "What will the weather be like?" does not mean Will. How such a word is written, and
 * what stands beside it, tells.
 */
import type { Written } from './names.ts'

const setOf = (names: string) => new Set(names.split(' '))

const MONTHS = setOf('april august avril jan juin juli june juni mai maio marzo may')
const WORDS = setOf(
  'al alba amber an ange angel angelo april are art ash aster august aurora autumn avril bart ' +
    'basil bay bear beau bella belle bent bianca bill bin birch blanca blanche blaze bliss brook ' +
    'buck bud buddy can candy carol cash cat chance charity chase chiara chip christian claire clara ' +
    'clay cliff clover colt constant consuelo coral cruz crystal daisy dale dawn dean des destiny ' +
    'dick dolores don dot drew duke earl eden elke ella else engel ernst esperanza eve even ever ' +
    'faith falk fern flora forest frank gay gene ginger glen gloria grace grant gray guy harmony ' +
    'hazel he heath heather heaven heide herb holly honor hope hunter ida iris ivory ivy jack jade ' +
    'jan jasmine jean jersey jesus jet jewel joy judge juin juli june juni justice kay king kit ' +
    'lance lane lark laurel liberty lily linde link lola long love luck lucky luna luz mac mai maio ' +
    'major mar margarita marina mark marlin marshal marzo mason max may melody mercedes mercy merit ' +
    'mia miles misty modesta my myrtle nick noble noel norm nova oak ocean odd olive opal page pan ' +
    'pansy pat patience paz pearl peg penny pepper per perla phoenix pierre pilar pink piper poppy ' +
    'porter price prince prudence queen rain ram randy raven ray red reed reiner rex rich river rob ' +
    'robin rock rocky rod rosa rose rosemary rowan ruby rusty sage sandy savannah scarlet serena ' +
    'skip sky smith so sol soledad song star stella sterling stern stone storm sue summer sunny ' +
    'tanner teal temple tiger trinity true verity victoria viola violet wade ward warren will willow ' +
    'wolf woody wren zen ' +
    // What pets are called.
    'bar biscuit blume canela caramel caramelo chocolat cinnamon cloud coco cookie copper erdnuss estrella flecki galleta ' +
    'ghost honey keks knopf krumel leon lowe marble mittens mocha muffin neige nieve noisette nube oreo patches peaches peanut prune ' +
    'pickle pumpkin reina rey schatten schnee shadow simba smokey snow snowball socke socks sonne sparky spot stern ' +
    'sugar toffee trufa whiskey wolke zimt ' +
    'вера лев люба любовь майя марк мира надежда поля роза роман света слава тема',
)
const OWNS = /^['’]s\b/
const IS_SPOKEN_TO =
  /(?:^| )(?:ask|tell|invite|frag|frage|sag)$|(?:^(?:please |bitte )?|remind me to )(?:call|text|email|phone|message|ring|remind|thank|ruf|schreib)$/
const IS_THING =
  /(?:^| )(?:the|my|your|his|her|our|their|this|that|some|any|no|der|die|das|dem|den|des|(?:[dms]?eine?|keine?)[mnrs]?|im|am|ins|vom|zum|zur|les?|la|el|una?|il|\d[\d.,]*)$/
/** "A rose", but not "Escribe a Rose" or "eine Karte an Rose". */
const IS_ANY = /(?:^| )an?$/
/** "ein böser Wolf"; English has "my friend Will", too. */
const IS_SUCH_A_THING = /(?:^| )(?:de[mnrs]|die|das|[dms]?eine?[mnrs]?) \p{Ll}+e[mnrs]?$/u
const IS_SHORT_FOR_A_WORD = /^\. ?\d/
const IS_DATE_BEFORE =
  /(?:^| )(?:in|on|since|until|till|by|of|from|through|during|before|after|early|mid|late|last|next|every|each|seit|bis|ab|anfang|mitte|ende|\d+\.?)$/
const IS_DATE_AFTER = /^,? \d/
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
/** "Plays", "goes", "studies" */
const ONE_DOES = VERBS.replace(/(?<=[^aeiou])y\b/g, 'ie')
  .replace(/(?:o|ch)\b/g, '$&e')
  .replace(/\b(?= |$)/g, 's')
/** What stands after a name that begins a sentence, and seldom after a verb or a thing. */
const SPEAKS_OF_SOMEBODY = new RegExp(
  `^(?:$|[,.?!:;)…]| (?:&|a(?= (?:\\d|\\p{L}+é))|from work|can not|can['’]t|doesn['’]t|isn['’]t|won['’]t|${anyOf(
    `${ONE_DOES} and or also now is was has had does did said wanted needed asked told called came went moved turned turns ` +
      'cannot und oder ist war hat hatte wohnt lebt arbeitet mag liebt braucht möchte kommt sagt sagte isst trinkt spricht ' +
      'heißt spielt geht fährt lernt darf verträgt es está tiene vive come quiere est va vit mange aime habite veut',
  )})(?!\\p{L}))`,
  'u',
)

/** Nobody without a capital, whatever stands beside them: "tell my sister that he's late" */
const FUNCTION_WORDS = setOf('an are can des else even ever he mai my per so')
/** Hardly ever a word in English or German: whoever writes all in lower case means somebody. */
const MOSTLY_NAMES = setOf(
  'angelo aurora avril bart beau bella bianca blanca carol chiara claire clara consuelo daisy dean dolores earl elke ella ' +
    'flora frank glen gloria hazel heather holly ida ivy jack jan jean kay leon lola luna marina max mia nick noel pat peg ' +
    'pierre pilar piper randy rex rob rosa rowan sandy scarlet serena stella verity victoria viola wade warren ' +
    'woody wren люба майя марк',
)
/** "La mia casa bianca": many of them are words there. */
const IS_ROMANCE =
  /(?:^|[ '’])(?:il|lo|la|le|les|gli|di|che|è|non|con|un|una|une|des|du|je|et|del|della|el|los|las|de|que|es|por|en|y|mi|tu|se|dove|cosa|sono|ho)(?= )/
const IS_MAXIMUM =
  /^ (?:\d|out\b|speed|volume|size|length|width|height|weight|number|amount|value|price|temp)/

const ASKS =
  '(?:can|could|does|did|do|is|was|has|had|should|would|kann|darf|soll|hat|ist|war|mag|möchte|puede|tiene|es)'
const OF_PEOPLE = `(?:get home|${anyOf(
  `${VERBS} allergic vegan vegetarian born free busy ill sick geburtstag allergisch essen trinken wohnen kommen geboren ` +
    'krank comer alérgico alérgica',
)})`
/** The name, in whose place a sign stands, alone or among others: "will, rose and kate" */
const AND = '(?:,|,? (?:and|und|y|et|&))'
const SOMEBODY = `(?:\\p{L}+${AND} ){0,4}_(?:${AND} \\p{L}+){0,4}`
const GOES_ON =
  '(?:$|[?.!,]| (?:on|at|am|um|this|tomorrow|today|tonight|gern|morgen|heute|from|von)(?!\\p{L}))'
/** What is asked of people alone. */
const ASKS_ABOUT_SOMEBODY = [
  `${ASKS} ${SOMEBODY} (?:(?:not|nicht|no|keine?n?) )?${OF_PEOPLE}`,
  `(?:how old is|wie alt ist|wo wohnt|was isst|was mag|puede comer|le gusta a|le regalo a|schenke ich|pick up) ${SOMEBODY}${GOES_ON}`,
  `(?:gift|present|idea|card|cook|dinner|lunch|coffee|meeting|appointment|party|geschenk|geschenkidee|koche ich|essen|treffen|termin)s? (?:for|with|für|mit) ${SOMEBODY}${GOES_ON}`,
  `(?:get|buy|give) ${SOMEBODY} for (?:christmas|(?:his|her|their) birthday)`,
  '_ (?:birthday|geburtstag|allerg(?:y|ies|ien?))',
].map((pattern) => new RegExp(`(?:^| )${pattern}(?!\\p{L})`, 'u'))
/** Whoever gives a capital to a word within a sentence would give one to a name, too. */
const HAS_CAPITALS = /[\p{Ll}\d,'’] \p{Lu}(?!['’ ])/u

export const isWord = (name: string): boolean => WORDS.has(name)

/** Whether such a word names somebody in this place of a text. */
export function meansSomebody({ text, words }: Written, at: number, end: number): boolean {
  const name = words.slice(at, end)
  const before = words.slice(Math.max(0, at - 40), at).trimEnd()
  const after = words.slice(end, end + 30)
  const isLowerCase = text[at] === words[at] || text === text.toUpperCase()
  if (isLowerCase && FUNCTION_WORDS.has(name)) return false
  if (IS_SPOKEN_TO.test(before) || ASKS_ABOUT_SOMEBODY.some((asked) => asked.test(`${before} _${after}`)))
    return true
  if (IS_THING.test(before) || (isLowerCase && IS_ANY.test(before))) return false
  if (OWNS.test(after)) return true
  if (IS_SHORT_FOR_A_WORD.test(after)) return false
  if (IS_SUCH_A_THING.test(text.slice(Math.max(0, at - 40), at).trimEnd())) return false
  if (MONTHS.has(name) && isDate(before, after)) return false
  const isMostlyName =
    MOSTLY_NAMES.has(name) && !IS_ROMANCE.test(words) && !(name === 'max' && IS_MAXIMUM.test(after))
  if (isLowerCase) return isMostlyName && !HAS_CAPITALS.test(text)
  return !BEGINS_SENTENCE.test(before) || isMostlyName || SPEAKS_OF_SOMEBODY.test(after)
}

const isDate = (before: string, after: string) =>
  IS_DATE_BEFORE.test(before) ||
  IS_DATE_AFTER.test(after) ||
  IS_AMONG_MONTHS[0].test(before) ||
  IS_AMONG_MONTHS[1].test(after)
