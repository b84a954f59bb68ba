import { asksHow } from '../../common/question-words.ts'

const anyOf = (words: string) => `(?<!\\p{L})(?:${words.replaceAll(' ', '|')})(?!\\p{L})`

/** Tells "a cat" from "our cat" and "the cat": only those can be the one that somebody's notes are about. */
const ARTICLE = new RegExp(anyOf('a an ein eine einen einem einer eines un une una uno'), 'iu')
/** Whoever speaks of themselves asks about their own case: "Can I eat a grapefruit?" But not "How do I fix a tyre?" */
const OF_SELF = new RegExp(
  anyOf(
    'i my we our us ich mein\\w* wir unser\\w* je mon ma mes nous notre nos mi mis nuestr\\w* mio mia nostr\\w*',
  ),
  'iu',
)

/** The part of a question that is about things of which any would do: "long flight" in "Something for a long flight?" */
export const wordsForAnyOne = (question: string): string =>
  !asksHow(question) && OF_SELF.test(question)
    ? ''
    : question.slice(ARTICLE.exec(question)?.index ?? question.length)
