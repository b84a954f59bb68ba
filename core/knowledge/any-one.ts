/** Tells "a cat" from "our cat" and "the cat": only those can be the one that somebody's notes are about. */
const ARTICLES = 'a an ein eine einen einem einer eines un une una uno'
/** What they stand before ends at such a word. */
const ENDS =
  'about at for from in into of on to with am auf aus bei für im mit nach über von vor zu zum zur avec de des du pour sur con del para sobre da di per'
/** People speak so of their own things, of which they also ask whether they have one. */
const OWN =
  'did have had has got habe hab hatte haben ai-je tengo tenemos ho abbiamo my our we us mein meine meinen meinem meiner meines unser unsere unseren unserem unserer wir uns mon ma mes notre nos nous mi mis nuestro nuestra nuestros nuestras mio mia nostro nostra'

const anyOf = (words: string) => `(?:${words.replaceAll(' ', '|')})(?![\\p{L}\\p{N}])`
const ANY_ONE = new RegExp(
  `(?<!\\p{L})${anyOf(ARTICLES)}((?:\\s+(?!${anyOf(ENDS)})[\\p{L}\\p{N}-]+){1,3})`,
  'giu',
)
const IS_OWN = new RegExp(`(?<!\\p{L})${anyOf(OWN)}`, 'iu')

/** The words of a question for things of which any would do: "long flight" in "Something to read on a long flight?" */
export const wordsForAnyOne = (question: string): string =>
  IS_OWN.test(question) ? '' : Array.from(question.matchAll(ANY_ONE), ([, words]) => words).join(' ')
