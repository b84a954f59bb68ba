/** Whether a text speaks of somebody by what they are to the person: "my brother", "our kids", "Grandma". */
import { OWNS, plainName, type Written } from './names.ts'
import { GROUPS, isClose, KINDS, NAMES_OF_RELATIVES, RELATION_WORDS, TOGETHER } from './relation-words.ts'
import { ANY_OF_THEM, IS_FIRST_NAME, OUR, relationOf } from './relationships.ts'

/** "Your mom", "Tom's dad", but "What's Dad's number?" */
const IS_OTHERS =
  /(?:^| )(?:an?|the|his|her|your|their|eine?|deine?|ihre?|seine?|una?|tu|su|(?!(?:what|when|where|who|how|it|let)['’])\S+['’]s?)$/
/** Nobody says so of the children of others, unless they say whose. */
const OUR_KIDS =
  /(?<!\p{L})(?:the kids|d(?:ie|en) kindern?|(?:mein|unser)(?:e[ms])? kind(?:es)?|les enfants|los ninos|i bambini)(?!\p{L}| (?:who|that|of|in|from|at|von|aus|im|der|des?|du|del?|qui|che|que) )/u

/** "My friend" may be any of them, and mostly is none who is known. */
const HAS_MANY = /^(?:friend|colleague|client)$/

/** "Call the dentist" */
const IS_THE_ONLY_ONE = /^(?:doctor|dentist|pediatrician|vet)$/
const THE = 'the|der|den|dem|zum|zur|vom|beim|le|la|el|al|del|il'

/** "Grandma Joan" and "my son Will" are others than those who are known; but "call mom Monday", "tell my boss I …" */
const IS_NAME_BEHIND = /^ (?!\p{L}+(?:day|tag)(?!\p{L}))\p{Lu}\p{Ll}/u
/** There, nouns have capitals, too: "Hat Oma Husten?", "Papa Medikamente". Only "Oma Inge kommt" must be a name. */
const IS_GERMAN = /^(?:om[ai]|op[ai]|mam[ai]|mutti|pap[ai]|vati)$/
const BEGINS_SENTENCE = /(?:^|[.!?:;…])$/
/** "Inge kommt", but not "Handy kaputt" */
const IS_DOING =
  /^ \p{L}+ (?:braucht|darf|fährt|geht|hat|isst|ist|kann|kommt|liebt|mag|möchte|muss|sagt|war|will|wohnt)(?!\p{L})/u
/** "My son", not "mein Sohn" or "My Son Is Ill" */
const IS_ENGLISH = /^(?:[Mm]y|[Oo]ur) (?:.* )?\p{Ll}\S*$/u

/** Whether a text speaks of "my brother", "das Zimmer meines Sohnes", "our kids" or "Grandma". */
export function speaksOf(written: Written, relationship: string): boolean {
  const { plain } = written
  const who = plainName(relationship)
  if (!who) return false
  const kind = relationOf(relationship)
  if (TOGETHER.get(kind)?.includes('kids') && OUR_KIDS.test(plain)) return true
  const names = NAMES_OF_RELATIVES.get(kind) ?? []
  const others = HAS_MANY.test(kind) ? [] : (RELATION_WORDS.get(kind) ?? [])
  const words = [who, ...others, ...names, ...(TOGETHER.get(kind) ?? [])]
  const said = words.filter((word) => plain.includes(word))
  if (!said.length) return false
  const ours = IS_THE_ONLY_ONE.test(kind) ? `(?:${OUR}|${THE})` : OUR
  const ending = HAS_MANY.test(kind) ? '' : ENDING
  return (
    speaksOfOurs(written, ours, said, ending) ||
    (isClose(kind) && said.some((word) => IS_JAPANESE.test(word) && speaksJapaneseOf(plain, word))) ||
    names.some((name) => said.includes(name) && speaksOfOwn(written, name))
  )
}

/** "Das Büro meines Steuerberaters" */
const ENDING = '(?:e?s|en?)?'

/** "My brother", but not "my brother Paul", who is another one. */
function speaksOfOurs({ text, plain }: Written, ours: string, words: string[], ending: string): boolean {
  const theirs = `(?:${words.map(RegExp.escape).join('|')})${ending}`
  const places = plain.matchAll(
    new RegExp(`(?<!\\p{L})${ours} (?:${ANY_OF_THEM} )?${theirs}(?![\\p{L}-])`, 'gu'),
  )
  return places.some(({ 0: found, index }) => {
    const end = index + found.length
    return !IS_ENGLISH.test(text.slice(index, end)) || !IS_NAME_BEHIND.test(text.slice(end))
  })
}

/** "My accountant"; by no other word, since a manager whom one knows is not "my boss". */
export function speaksOfJob(written: Written, role: string): boolean {
  const job = plainName(role)
  return !!job && written.plain.includes(job) && speaksOfOurs(written, OUR, [job], ENDING)
}

/** "What does Grandma like?" */
function speaksOfOwn({ text, plain }: Written, name: string): boolean {
  const said = `(?<!\\p{L})${name}(?:s(?= ))?(?!\\p{L}| (?:of|von|de|jokes?)(?!\\p{L}))`
  const at = plain.search(new RegExp(said, 'u'))
  const before = plain.slice(0, at).trimEnd()
  if (at < 0 || IS_OTHERS.test(before)) return false
  const behind = text.slice(at + name.length)
  if (behind.startsWith('s')) return OWNS.test(behind)
  const isNoun = IS_GERMAN.test(name) && !(BEGINS_SENTENCE.test(before) && IS_DOING.test(behind))
  return isNoun || !IS_NAME_BEHIND.test(behind)
}

const IS_JAPANESE = /^[\p{sc=Han}\p{sc=Hira}]+$/u

/** One's own daughter is 娘, without "my"; 娘さん is somebody else's. */
function speaksJapaneseOf(text: string, word: string): boolean {
  const isOther = word.length > 1 ? 'さん' : 'さん|\\p{sc=Han}'
  return new RegExp(`(?:^|[^\\p{sc=Han}の]|(?:私|うち|僕|俺|我|我的)の?)${word}(?!${isOther})`, 'u').test(
    text,
  )
}

/** "Frau Weber" is nobody's wife. */
const IS_TITLE = /^(?:frau|mann)$/
/** "The user's boy Jonas", "Jonas, their 6-year-old" */
const OTHER_CHILDREN = /(?<!\p{L})(?:boy|girl|little one|[\p{L}\d]+-year-old|(?:mein|unser) kind)(?!\p{L})/u

const wordsOf = ({ plain }: Written) => plain.split(/[^\p{L}-]+/u)

export const holdsRelation = (written: Written, kind: string): boolean =>
  wordsOf(written).some((word) => KINDS.get(word) === kind)

/** Whether a text speaks of any relative, in whatever words. */
export const speaksOfFamily = (written: Written): boolean =>
  OTHER_CHILDREN.test(written.plain) ||
  wordsOf(written).some((word) => {
    const kind = KINDS.get(word) ?? KINDS.get(word.replace(/s$/, '')) ?? ''
    return (isClose(kind) && !IS_TITLE.test(word) && !IS_FIRST_NAME.test(word)) || GROUPS.has(word)
  })
