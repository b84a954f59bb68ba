/** What notes and facts tell of how somebody is called: "everybody calls her Lisa". */

import { comparable } from '../text.ts'
import type { PersonProfile } from './person.ts'
import { isRelation } from './relation-words.ts'
import { relationOf } from './relationships.ts'

const NICKNAME = String.raw`["“„]?(\p{Lu}[\p{L}-]+)["”“]?`
const CALLED =
  'called|[Nn]icknamed|[Kk]nown (?:to (?:\\p{L}+ )?\\p{L}+ )?as|[Gg]oes by|genannt|[Ss]urnommée?|[Aa]lias|[Aa]ka|a\\.k\\.a\\.|' +
  '(?:(?:[Hh]is|[Hh]er|[Tt]heir|[Ss]ein|[Ii]hr|[Ss]u|[Ss]on) )?(?:[Nn]ickname|Spitzname|Rufname|[Aa]podo|[Ss]urnom|[Ss]oprannome)'
const CALLS_THEM =
  "calls? (?:him|her|them)|nenn(?:en|t) (?:ihn|sie)|[Ll][aeo] (?:dicen|decimos|llaman|llamamos|chiamano|chiamiamo)|l[’']appell(?:e|ent|ons)"
/** "Called Anna about the car" makes nobody Anna: the name has to end what is said. */
const NAME_LAST = new RegExp(
  `(?<!\\p{L})(?:(?<called>${CALLED})|${CALLS_THEM})(?: is| ist| es| est)? ?:? ${NICKNAME}` +
    '(?=$|[).,;!]| (?:by|at|in|or|von|bei|im|zu|oder|en|o|ou) )',
  'gmu',
)
/** "Joni for short", "wird von allen Joni genannt", "Called Joni by his friends" */
const NAME_FIRST = new RegExp(
  `(?<called>)(?:Called )?${NICKNAME}(?:,? (?:for short|genannt)|(?<=Called \\S+) by)(?!\\p{L})`,
  'gu',
)
/** What may stand before it; "has a daughter called Mia" and "his dog is called Rex" tell of others. */
const SAYS_NO_OTHER = new Set(
  (
    'the user user’s my our he she they is was also usually often always mostly just likes wants prefers to be being by all ' +
    'er sie wird ist auch meist meistens oft gern immer nur von allen mein meine se es est'
  ).split(' '),
)

export function nicknamesOf({ name, relationship, notes, facts }: PersonProfile): string[] {
  const told = [notes, ...facts.map(({ text }) => text)].join('\n')
  const own = new Set(comparable(name).split(' '))
  const isOwn = (word: string) =>
    own.has(word.replace(/’s$/, '')) ||
    SAYS_NO_OTHER.has(word) ||
    (isRelation(word) && relationOf(word) === relationOf(relationship))
  return [...told.matchAll(NAME_LAST), ...told.matchAll(NAME_FIRST)]
    .filter(({ index, groups }) => {
      const before = told
        .slice(0, index)
        .split(/[.,:;!?()\n]/)
        .at(-1)!
      return groups!.called === undefined || wordsOf(before).every(isOwn)
    })
    .map(([, ...groups]) => groups.at(-1)!)
}

const wordsOf = (text: string) => comparable(text).replaceAll("'", '’').split(' ').filter(Boolean)
