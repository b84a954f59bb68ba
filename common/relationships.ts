/** What somebody is to the person: "my son" and "mein älterer Sohn" say the same, "son" and "colleague" do not. */
import type { Written } from './names.ts'
import { comparable, oneLine } from './text.ts'
import { foldedInPlace } from './words.ts'

/** Nobody becomes one of these, or ceases to be it. */
const BY_BLOOD = {
  mother:
    'mother mom mum mama mutter mutti madre mere maman mae 母 お母さん 妈妈 мать матери мама маме маму мамы',
  father:
    'father dad daddy papa vater vati padre pere pai 父 お父さん 爸爸 отец отца отцу папа папе папу папы',
  son: 'son sohn hijo fils figlio filho 息子 儿子 сын сына сыну',
  daughter: 'daughter tochter hija fille figlia filha 娘 女儿 дочь дочери дочка дочке дочку',
  brother: 'brother bruder hermano frere fratello irmao брат брата брату 兄 弟 哥哥 弟弟',
  sister: 'sister schwester hermana soeur sœur sorella irma сестра сестре сестру сестры 姉 妹 姐姐 妹妹',
  grandmother:
    'grandmother grandma granny oma großmutter grossmutter abuela grand-mere mamie nonna 祖母 おばあちゃん 奶奶 ' +
    'бабушка бабушке бабушку бабушки',
  grandfather:
    'grandfather grandpa granddad opa großvater grossvater abuelo grand-pere papy nonno 祖父 おじいちゃん 爷爷 ' +
    'дедушка дедушке дедушку дедушки',
  aunt: 'aunt auntie tante tia zia 叔母 伯母 おばさん 阿姨',
  uncle: 'uncle onkel tio oncle zio 叔父 伯父 おじさん 叔叔',
  nephew: 'nephew neffe sobrino neveu 甥',
  niece: 'niece nichte sobrina 姪',
  cousin: 'cousin cousine primo prima cugino cugina いとこ',
  grandson: 'grandson enkel nieto petit-fils 孫',
  granddaughter: 'granddaughter enkelin nieta petite-fille 孫娘',
}
const BY_CHOICE = {
  partner:
    'partner partnerin wife husband spouse girlfriend boyfriend fiance fiancee frau mann ehefrau ehemann ' +
    'freundin esposa esposo marido mujer novia novio femme mari moglie marito 妻 夫 彼女 彼氏 жена жене жену жены муж мужа мужу',
  friend:
    'friend buddy freund kumpel amigo amiga ami amie amico amica 友達 友人 朋友 друг друга другу подруга подруге подругу',
  colleague:
    'colleague coworker co-worker kollege kollegin colega collegue collega 同僚 同事 коллега коллеге коллегу',
  boss: 'boss manager chef chefin jefe jefa capo 上司 老板 начальник начальница',
  neighbour:
    'neighbour neighbor nachbar nachbarin vecino vecina voisin voisine vicino vicina 隣人 邻居 сосед соседка',
  teacher:
    'teacher lehrer lehrerin maestro maestra profesor profesora professeur 先生 老师 учитель учительница',
  doctor: 'doctor physician arzt arztin hausarzt hausarztin medico medica medecin 医者 医生 врач врача врачу',
  dentist: 'dentist zahnarzt zahnarztin dentista dentiste 歯医者 牙医',
  vet: 'vet veterinarian tierarzt tierarztin veterinario veterinaria',
  landlord: 'landlord landlady vermieter vermieterin casero casera',
  roommate: 'roommate flatmate housemate mitbewohner mitbewohnerin',
  client: 'client customer kunde kundin cliente',
  'mother-in-law': 'mother-in-law schwiegermutter suegra',
  'father-in-law': 'father-in-law schwiegervater suegro',
  'brother-in-law': 'brother-in-law schwager cunado',
  'sister-in-law': 'sister-in-law schwagerin cunada',
}

const listed = (kinds: Record<string, string>) =>
  new Map(Object.entries(kinds).map(([kind, words]) => [kind, words.split(' ')]))

/** How a family speaks of its own, as of a name: "What does Grandma like?" */
const AS_A_NAME = listed({
  mother: 'mom mum mommy mummy mama mami mutti maman mamma мама маме маму мамы',
  father: 'dad daddy papa papi vati babbo папа папе папу папы',
  grandmother: 'grandma granny nana oma omi abuela abuelita mamie nonna おばあちゃん бабушка бабушке бабушку',
  grandfather:
    'grandpa granddad gramps opa opi abuelo abuelito papy nonno おじいちゃん дедушка дедушке дедушку',
})
const CHILDREN = 'kids children kinder hijos ninos enfants figli bambini дети детям детей'
const PARENTS = 'parents eltern padres genitori 両親'
const GRANDPARENTS = 'grandparents großeltern abuelos grands-parents nonni'
const SIBLINGS = 'siblings geschwister hermanos'
/** "What can my kids not eat?" means each of them. */
const TOGETHER = listed({
  son: CHILDREN,
  daughter: CHILDREN,
  mother: PARENTS,
  father: PARENTS,
  grandmother: GRANDPARENTS,
  grandfather: GRANDPARENTS,
  brother: SIBLINGS,
  sister: SIBLINGS,
})
const WORDS = listed({ ...BY_BLOOD, ...BY_CHOICE })
const KINDS = new Map([...WORDS, ...AS_A_NAME].flatMap(([kind, words]) => words.map((word) => [word, kind])))
const CALLED_SO = new Set([...AS_A_NAME.values()].flat())
const GROUPS = new Set([...TOGETHER.values()].flat())

const isFamily = (kind: string): boolean => Object.hasOwn(BY_BLOOD, kind)
/** Of whom nobody has two with the same first name. */
export const isClose = (kind: string): boolean => isFamily(kind) || kind === 'partner'
/** Whoever is another of these now is somebody else: the teacher Anna Schmidt and the new neighbour Anna Schmidt. */
const ROLES = new Set('neighbour teacher doctor dentist vet landlord roommate client'.split(' '))

/** "My", as families say it. */
export const OUR = String.raw`(?:my|our|(?:the )?user['’]s|mein\p{L}*|unse?re?\p{L}*|mis?|nuestr[oa]s?|mon|ma|mes|notre|nos|mi[ao]|miei|mie|meus?|minhas?|мо(?:[йяюи]|е[йм]у?|его|их)|наш\p{L}*)`
const IS_OURS = new RegExp(`^${OUR} `, 'iu')
/** "Lena's teacher", "the mother of Mia", but not "friend of the family" */
const IS_SOMEBODY_ELSES = /\p{L}['’]s? \p{L}| (?:of|von|de|di) \p{Lu}/u
/** "Friend from work", "son, 8 years old" */
const DETAILS = / ?(?:[,;(（]| (?:at|from|in|of|who|with|aus|bei|im|vom|von|de|del|di) ).*/
/** "My older son Jonas", "Lena's son Jonas"; "Frau Berg" is nobody's wife. */
const BEFORE_NAME = /(?:(\p{L}+)['’]s? (?:\p{L}+ )?)?(?<!\p{L})(?!frau )(\p{L}[\p{L}-]*)(?:,? |(?<=の))$/u
/** "Jonas, my older son", "Jonas is my son", "Jonas (son)", but not "Jonas, my son's teacher" */
const AFTER_NAME = new RegExp(
  `^(?:,? (?:is |ist |es |est )?${OUR} | ?[(（])((?:[\\p{L}\\d-]+ ){0,2}[\\p{L}\\d-]+)(?![\\p{L}\\d'’-])`,
  'u',
)
const FROM_WORK =
  /^,? (?:from|at) work(?!\p{L})|^ (?:von|aus|auf) der arbeit(?!\p{L})|^ del trabajo(?!\p{L})/u
/** "Your mom", "Tom's dad", but "What's Dad's number?" */
const IS_OTHERS =
  /(?:^| )(?:an?|the|his|her|your|their|eine?|deine?|ihre?|seine?|una?|tu|su|(?!(?:what|when|where|who|how|it|let)['’])\S+['’]s?)$/
const IS_USER = /^(?:user|nutzer|person)$/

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

/** A colleague may become a friend, but never a son. */
export function mayBecome(was: string, now: string): boolean {
  const kinds = [relationOf(was), relationOf(now)]
  return kinds[0] === kinds[1] || !(kinds.some(isFamily) || kinds.every((kind) => ROLES.has(kind)))
}

/** What a text says beside a name that somebody is, as in "my son Jonas"; empty where it says nothing. */
export function relationBeside({ plain }: Written, at: number, end: number): string {
  const [, owner, before = ''] = BEFORE_NAME.exec(plain.slice(Math.max(0, at - 60), at)) ?? []
  // "私の娘の美亜" is my daughter Mia.
  const word = before.split('の').findLast(Boolean) ?? ''
  const kind = KINDS.get(word)
  if (kind) return owner && !IS_USER.test(owner) ? `${owner}'s ${word}` : kind
  const after = plain.slice(end, end + 60)
  if (FROM_WORK.test(after)) return 'colleague'
  const said = AFTER_NAME.exec(after)?.[1].split(' ') ?? []
  return said.map((word) => KINDS.get(word)).find(Boolean) ?? ''
}

/** Nobody says so of the children of others, unless they say whose. */
const OUR_KIDS =
  /(?<!\p{L})(?:the kids|d(?:ie|en) kindern?)(?!\p{L}| (?:who|that|of|in|from|at|von|aus|im|der) )/u

/** "My friend" may be any of them, and mostly is none who is known. */
const HAS_MANY = /^(?:friend|colleague|client)$/

/** Whether a text speaks of "my brother", "das Zimmer meines Sohnes", "our kids" or "Grandma". */
export function speaksOf({ text, plain }: Written, relationship: string): boolean {
  const who = foldedInPlace(comparable(relationship))
  if (!who) return false
  const kind = relationOf(relationship)
  const names = AS_A_NAME.get(kind) ?? []
  const others = HAS_MANY.test(kind) ? [] : (WORDS.get(kind) ?? [])
  const words = [who, ...others, ...names, ...(TOGETHER.get(kind) ?? [])]
  const said = words.filter((word) => plain.includes(word))
  if (!said.length) return false
  const anyOfThem = said.map(RegExp.escape).join('|')
  if (new RegExp(`(?<!\\p{L})${OUR} (?:${anyOfThem})(?:e?s|en?)?(?!\\p{L})`, 'u').test(plain)) return true
  if (TOGETHER.get(kind)?.includes('kids') && OUR_KIDS.test(plain)) return true
  if (isClose(kind) && said.some((word) => IS_JAPANESE.test(word) && speaksJapaneseOf(plain, word)))
    return true
  return names.some((name) => {
    const at = plain.search(new RegExp(`(?<!\\p{L})${name}(?!\\p{L}| (?:of|von|de|jokes?)(?!\\p{L}))`, 'u'))
    // "Oma Inge" is another than Oma Hilde.
    const isOther =
      IS_OTHERS.test(plain.slice(0, at).trimEnd()) || /^ \p{Lu}/u.test(text.slice(at + name.length))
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

export const isRelation = (word: string): boolean =>
  KINDS.has(foldedInPlace(word)) || GROUPS.has(foldedInPlace(word))

/** What somebody is who bears no other name: "Mom", "my brother". */
export function relationNamed(name: string): string {
  const called = foldedInPlace(comparable(name))
  const who = withoutOur(called)
  return CALLED_SO.has(called) || (who !== called && KINDS.has(who)) ? relationOf(who) : ''
}
