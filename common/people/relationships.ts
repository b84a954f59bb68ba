/** What somebody is to the person: "my son" and "mein älterer Sohn" say the same, "son" and "colleague" do not. */

import { comparable, oneLine } from '../text.ts'
import { foldedInPlace } from '../words.ts'
import type { Written } from './names.ts'
import {
  CALLED_SO,
  GROUPS,
  isClose,
  isFamily,
  KINDS,
  NAMES_OF_RELATIVES,
  RELATION_WORDS,
  ROLES,
  TOGETHER,
} from './relation-words.ts'

/** "My", as families say it. */
export const OUR = String.raw`(?:my|our|(?:the )?user['’]s|mein\p{L}*|unse?re?\p{L}*|mis?|nuestr[oa]s?|mon|ma|mes|notre|nos|mi[ao]|miei|mie|meus?|minhas?|мо(?:[йяюи]|е[йм]у?|его|их)|наш\p{L}*)`
const IS_OURS = new RegExp(`^(?:${OUR}|the|der|die|el|la|le|il) `, 'iu')
/** "Lena's teacher", "the mother of Mia", but not "friend of the family" */
const IS_SOMEBODY_ELSES = /\p{L}['’]s? \p{L}| (?:of|von|de|di) \p{Lu}/u
/** "Friend from work", "son, 8 years old" */
const DETAILS = / ?(?:[,;(（]| (?:at|from|in|of|who|with|aus|bei|im|vom|von|de|del|di) ).*/
/** "My older son Jonas", "Lena's son Jonas", "meine Frau Anna"; "Frau Berg" is nobody's wife. */
const BEFORE_NAME =
  /(?:(\p{L}+)['’]s? (?:\p{L}+ )?)?(?<!\p{L})(?!(?<!(?:eine|unsere)[rn]? )frau )(\p{L}[\p{L}-]*)(?:,? |(?<=の))$/u
/** "Jonas, my older son", "Jonas is my son", "Jonas (son)", but not "Jonas, my son's teacher" */
const AFTER_NAME = new RegExp(
  `^(?:,? (?:who )?(?:is |ist |es |est )?${OUR} | ?[(（])((?:[\\p{L}\\d-]+ ){0,2}[\\p{L}\\d-]+)(?![\\p{L}\\d'’-])`,
  'u',
)
const FROM_WORK =
  /^,? (?:from|at) work(?!\p{L})|^ (?:von|aus|auf) der arbeit(?!\p{L})|^ del trabajo(?!\p{L})/u
/** "Your mom", "Tom's dad", but "What's Dad's number?" */
const IS_OTHERS =
  /(?:^| )(?:an?|the|his|her|your|their|eine?|deine?|ihre?|seine?|una?|tu|su|(?!(?:what|when|where|who|how|it|let)['’])\S+['’]s?)$/
const IS_USER = /^(?:user|nutzer|person|i|we|ich|wir)$/
/** "A son named Jonas", "mein Sohn heißt Jonas", "my son's name is Jonas" */
const IS_NAMED =
  /,? (?:is |who is |whose name is )?(?:named|called|namens|heißt|llamad[oa]|nommee?|chiamat[oa]) $/
/** "Die Mutter des Nutzers" is his mother. */
const OF_USER =
  / (?:of the user|des nutzers|der nutzerin|del usuario|de la usuaria|de l'utilisat(?:eur|rice))(?!\p{L})/u
/** "My dentist is Dr. Shah" */
const IS_WHO = / (?:is|ist|es|est)(?: now| jetzt)? $/
/** "Lena has a son" */
const HAS_ONE = /(\p{L}+) (?:has|have|hat|habe|haben|tiene) (?:[\p{L}\d-]+ ){1,3}$/u

export const withoutOur = (relationship: string): string => relationship.replace(IS_OURS, '')

/** One word for all that mean the same. What stands in no list is a word of its own. */
export function relationOf(relationship: string): string {
  const who = withoutOur(oneLine(relationship))
  const plain = foldedInPlace(who.toLowerCase())
  if (IS_SOMEBODY_ELSES.test(who)) return plain
  const words = plain
    .replace(/ in[ -]law\b/, '-in-law')
    .replace(DETAILS, '')
    .replace(/^ex-/, '')
    .split(' ')
  // "hija menor", "older son"
  const word = words.findLast((word) => KINDS.has(word)) ?? words.at(-1)!
  return KINDS.get(word) ?? word
}

/** Whether both say the same, as far as people are exact: a stepson is called a son as well. */
export const isSameRelation = (a: string, b: string): boolean =>
  relationOf(a).replace(/^step/, '') === relationOf(b).replace(/^step/, '')

/** A colleague may become a friend, but never a son. */
export function mayBecome(was: string, now: string): boolean {
  const kinds = [relationOf(was), relationOf(now)]
  return isSameRelation(was, now) || !(kinds.some(isFamily) || kinds.every((kind) => ROLES.has(kind)))
}

/** What a text says beside a name that somebody is, as in "my son Jonas"; empty where it says nothing. */
export function relationBeside({ plain }: Written, at: number, end: number): string {
  const start = plain.slice(Math.max(0, at - 60), at).replace(OF_USER, '')
  const said = start.replace(IS_NAMED, ' ').replace(IS_WHO, ' ')
  const [, owner = HAS_ONE.exec(said)?.[1], before = ''] = BEFORE_NAME.exec(said) ?? []
  // "私の娘の美亜" is my daughter Mia.
  const word = before.split('の').findLast(Boolean) ?? ''
  // "A boat named Rose" is nobody's daughter.
  const kind = KINDS.get(word) ?? (IS_NAMED.test(start) && word)
  if (kind) return owner && !IS_USER.test(owner) ? `${owner}'s ${word}` : kind
  const after = plain.slice(end, end + 60)
  if (FROM_WORK.test(after)) return 'colleague'
  const saidAfter = AFTER_NAME.exec(after)?.[1].split(' ') ?? []
  return saidAfter.map((word) => KINDS.get(word)).find(Boolean) ?? ''
}

const TO_US = new RegExp(`(?:^|[^\\p{L}])${OUR} (\\p{L}{4,}) $`, 'u')
const SAYS_NOTHING =
  /^(?:dear|little|older|younger|eldest|oldest|youngest|sweet|poor|late|good|best|lieber?|kleiner?|grosser?|alterer?|jungerer?|suss?er?|petite?|cher|chere|querid[oa]|pequen[oa])$/

/** "My plumber Bill": what nobody in the lists of relationships is; empty for "my little Rose". */
export function roleBeside({ plain }: Written, at: number): string {
  const role = TO_US.exec(plain.slice(Math.max(0, at - 60), at))?.[1] ?? ''
  return KINDS.has(role) || SAYS_NOTHING.test(role) ? '' : role
}

/** "Frau Weber" is nobody's wife. */
const IS_TITLE = /^(?:frau|mann)$/
const OTHER_RELATIVES =
  /(?<!\p{L})(?:child|kid|boy|girl|baby|little one|eldest|youngest|\p{L}+-year-old|(?:mein|unser) kind|nin[oa]|enfant|bebe)(?!\p{L})/u

const wordsOf = ({ plain }: Written) => plain.split(/[^\p{L}-]+/u)

export const holdsRelation = (written: Written, kind: string): boolean =>
  wordsOf(written).some((word) => KINDS.get(word) === kind)

/** Whether a text speaks of any relative, in whatever words. */
export const speaksOfFamily = (written: Written): boolean =>
  OTHER_RELATIVES.test(written.plain) ||
  wordsOf(written).some((word) => {
    const kind = KINDS.get(word) ?? KINDS.get(word.replace(/s$/, '')) ?? ''
    return (isClose(kind) && !IS_TITLE.test(word)) || GROUPS.has(word)
  })

/** Nobody says so of the children of others, unless they say whose. */
const OUR_KIDS =
  /(?<!\p{L})(?:the kids|d(?:ie|en) kindern?|les enfants|los ninos|i bambini)(?!\p{L}| (?:who|that|of|in|from|at|von|aus|im|der|des?|du|del?|qui|che|que) )/u

/** "My friend" may be any of them, and mostly is none who is known. */
const HAS_MANY = /^(?:friend|colleague|client)$/

/** "Call the dentist" */
const IS_THE_ONLY_ONE = /^(?:doctor|dentist|pediatrician|vet)$/
const THE = 'the|der|den|dem|zum|zur|vom|beim|le|la|el|al|del|il'

/** "Oma Inge" is another than Oma Hilde; but "Hat Oma Geburtstag?", since German nouns have capitals, too. */
const IS_NAME_BEHIND =
  /^ (?!(?:Angst|Ärger|Bescheid|Besuch|Blumen|Fieber|Geburtstag|Geld|Hilfe|Hunger|Kaffee|Kuchen|Lust|Medikamente|Schmerzen|Schokolade|Tabletten|Urlaub|Zeit)(?!\p{L}))\p{Lu}/u

/** Whether a text speaks of "my brother", "das Zimmer meines Sohnes", "our kids" or "Grandma". */
export function speaksOf({ text, plain }: Written, relationship: string): boolean {
  const who = foldedInPlace(comparable(relationship))
  if (!who) return false
  const kind = relationOf(relationship)
  const names = NAMES_OF_RELATIVES.get(kind) ?? []
  const others = HAS_MANY.test(kind) ? [] : (RELATION_WORDS.get(kind) ?? [])
  const words = [who, ...others, ...names, ...(TOGETHER.get(kind) ?? [])]
  const said = words.filter((word) => plain.includes(word))
  if (!said.length) return false
  const anyOfThem = said.map(RegExp.escape).join('|')
  const ours = IS_THE_ONLY_ONE.test(kind) ? `(?:${OUR}|${THE})` : OUR
  if (new RegExp(`(?<!\\p{L})${ours} (?:${anyOfThem})(?:e?s|en?)?(?![\\p{L}-])`, 'u').test(plain)) return true
  if (TOGETHER.get(kind)?.includes('kids') && OUR_KIDS.test(plain)) return true
  if (isClose(kind) && said.some((word) => IS_JAPANESE.test(word) && speaksJapaneseOf(plain, word)))
    return true
  return names.some((name) => {
    const at = plain.search(
      new RegExp(
        `(?<!\\p{L})${name}(?:s(?= (?:birthday|number|phone|address|email|pills|house|car)))?(?!\\p{L}| (?:of|von|de|jokes?)(?!\\p{L}))`,
        'u',
      ),
    )
    const isOther =
      IS_OTHERS.test(plain.slice(0, at).trimEnd()) || IS_NAME_BEHIND.test(text.slice(at + name.length))
    return at >= 0 && !isOther
  })
}

const IS_JAPANESE = /^[\p{sc=Han}\p{sc=Hira}]+$/u

/** One's own daughter is 娘, without "my"; 娘さん is somebody else's. */
function speaksJapaneseOf(text: string, word: string): boolean {
  const isOther = word.length > 1 ? 'さん' : 'さん|\\p{sc=Han}'
  return new RegExp(`(?:^|[^\\p{sc=Han}の]|(?:私|うち|僕|俺|我|我的)の?)${word}(?!${isOther})`, 'u').test(
    text,
  )
}

/** Words for relatives and friends that are first names, too: a new Tia is not the aunt. */
export const IS_FIRST_NAME = /^(?:amie?|buddy|irma|mae|primo|tia|zia)$/

/** What somebody is who bears no other name: "Mom", "my brother", "Landlord". */
export function relationNamed(name: string): string {
  const called = foldedInPlace(comparable(name))
  const who = withoutOur(called)
  return CALLED_SO.has(called) || (KINDS.has(who) && !IS_FIRST_NAME.test(called)) ? relationOf(who) : ''
}
