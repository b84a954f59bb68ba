/** What a text says beside a name of who that is: "my son Jonas", "Jonas from work". */
import { relationshipOf } from './called-names.ts'
import { findName, plainName, type Written } from './names.ts'
import type { PersonProfile } from './person.ts'
import { isClose, isRelation, KINDS } from './relation-words.ts'
import { ANY_OF_THEM, isSameRelation, OUR, relationOf } from './relationships.ts'

/** How many characters are read on either side of the name. */
const BESIDE = 60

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

/** What a text says beside a name that somebody is, as in "my son Jonas"; empty where it says nothing. */
export function relationBeside({ plain }: Written, at: number, end: number): string {
  const start = plain.slice(Math.max(0, at - BESIDE), at).replace(OF_USER, '')
  const said = start.replace(IS_NAMED, ' ').replace(IS_WHO, ' ')
  const [, owner = HAS_ONE.exec(said)?.[1], before = ''] = BEFORE_NAME.exec(said) ?? []
  // "私の娘の美亜" is my daughter Mia.
  const word = before.split('の').findLast(Boolean) ?? ''
  // "A boat named Rose" is nobody's daughter.
  const kind = KINDS.get(word) ?? (IS_NAMED.test(start) && word)
  if (kind) return owner && !IS_USER.test(owner) ? `${owner}'s ${word}` : kind
  const after = plain.slice(end, end + BESIDE)
  if (FROM_WORK.test(after)) return 'colleague'
  const saidAfter = AFTER_NAME.exec(after)?.[1].split(' ') ?? []
  return saidAfter.map((word) => KINDS.get(word)).find(Boolean) ?? ''
}

/** "Stefans Sohn"; but "Has son Jonas" and "Visits Oma Hilde" begin with a verb. */
const GERMAN_RELATIVES =
  'Sohn|Tochter|Bruder|Schwester|Mutter|Vater|Frau|Mann|Onkel|Tante|Neffe|Nichte|Enkel(?:in)?'
/** "Sarah's son", "the son of Sarah", "Stefans Sohn" */
const THEIRS =
  "(?![Uu]ser|[Nn]utzer|[Ff]amily)\\p{L}+['’]s? (?:\\p{Ll}+ )?([\\p{L}-]+)|" +
  '([\\p{L}-]+) (?:of|von|de) (?!User)\\p{Lu}\\p{L}+|' +
  `(?!Nutzer)\\p{Lu}\\p{L}+s (?:\\p{Ll}+ )?(${GERMAN_RELATIVES})`
const THEIRS_BEFORE = new RegExp(`(?<!\\p{L})(?:${THEIRS}),? $`, 'u')
const THEIRS_AFTER = new RegExp(
  `^(?:,? (?:is |ist |es )?| ?[(（])(?:(?:the|my|our|de[nr]|die|el|la) )?(?:${THEIRS})(?![\\p{L}'’-])`,
  'u',
)

/** "Lukas, Sarah's son" is hardly one's own son Lukas. */
export function isSomebodyElses(written: Written, name: string, person: PersonProfile): boolean {
  const at = findName(written, name)
  const end = at + plainName(name).length
  const before = THEIRS_BEFORE.exec(written.text.slice(Math.max(0, at - BESIDE), at))
  const said = before ?? THEIRS_AFTER.exec(written.text.slice(end, end + BESIDE)) ?? []
  const word = said.slice(1).find(Boolean)
  const relationship = relationshipOf(person)
  return !!word && isClose(relationOf(relationship)) && isSameRelation(word, relationship)
}

const TO_US = new RegExp(`(?:^|[^\\p{L}])${OUR} (\\p{L}{4,}) $`, 'u')
const SAYS_NOTHING = new RegExp(`^${ANY_OF_THEM}$`)

/** "My plumber Bill", "my name is Bill": what nobody in the lists of relationships is; empty for "my little Rose". */
export function roleBeside({ plain }: Written, at: number): string {
  const said = plain.slice(Math.max(0, at - BESIDE), at).replace(IS_WHO, ' ')
  const role = TO_US.exec(said)?.[1] ?? ''
  return isRelation(role) || SAYS_NOTHING.test(role) ? '' : role
}

/** "Tom from Acme", "the accountant Tom" */
export function isWorkBeside({ plain }: Written, name: string, { org, role }: PersonProfile): boolean {
  const who = RegExp.escape(plainName(name))
  return [org, role].filter(Boolean).some((known) => {
    const work = RegExp.escape(plainName(known))
    const beside = `${work},? ${who}|${who},? \\(?(?:\\p{L}+ )?${work}`
    return new RegExp(`(?<!\\p{L})(?:${beside})(?!\\p{L})`, 'u').test(plain)
  })
}
