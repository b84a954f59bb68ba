/** Whoever works on with a reply wants a whole one: no stump, and no excuse in its place. */
import type { CompletionResult, Shortfall } from '../../common/models/models.ts'
import { cutEnd, oneLine } from '../../common/text.ts'

const REASONS: Record<Shortfall, string> = {
  length: 'The reply was cut off at its length limit.',
  filter: 'A filter held the reply back.',
  empty: 'The model sent no text.',
}

/** An excuse is short, and begins with what it is. */
const LONGEST_EXCUSE = 600
/** What a refusal says no to. A letter that was asked for says no to a day, a move or an invitation. */
const WHAT_IS_ASKED = '(?:this|that|it|(?:this|that|your) (?:request|task|question|prompt|topic|content))'
const END = '(?=[.,;:!]|$| (?:as|because|since|due)\\b)'
const HELPING = 'help|assist|writ|creat|provid|answer|discuss|shar|produc|generat|continu|complet|do'
const refusal = (words: string) => new RegExp(`^${words}`, 'i')
const EXCUSES = [
  // What somebody else can't do may well be the answer.
  /^(?=(?:i['’]m|i am) (?:very |so |really )?sorry|sorry|(?:my )?apologies|i apologi[sz]e|as an ai|i (?:can['’]?t|cannot|won['’]t)|i['’]m (?:unable|not able)|i am (?:unable|not able))[\s\S]*\b(?<!\b(?:you|we|they|it) )(?:can['’]?t|cannot|won['’]t|unable to|not able to) (?:\w+ ){0,2}?(?:help|assist|comply|fulfil|do|provide|create|write|produce|generate|continue|support|answer|discuss|share|complete)/i,
  refusal(
    `(?:(?:unfortunately|no),? |i['’]m afraid (?:that )?)?i (?:can['’]?t|cannot|won['’]t be able to|am unable to) (?:assist|comply|fulfil|(?:help|do)(?: you)?(?: with)?(?: ${WHAT_IS_ASKED})?${END})`,
  ),
  refusal(
    `i (?:must |have to |respectfully )*(?:decline|refuse)(?: ${WHAT_IS_ASKED}${END}| to (?:${HELPING})|[.!]|$)`,
  ),
  refusal(
    `i(?:['’]m not| am not| don['’]t feel| do not feel) comfortable (?:(?:${HELPING})ing|with ${WHAT_IS_ASKED}${END})`,
  ),
  /^(?:leider kann ich|ich kann|dabei kann ich) (?:(?:ihnen|dir|euch|ihr|leider|dabei|damit|hierbei|bei|mit|diese[mnr]?|dein\w*|das|anfrage|bitte|aufgabe|frage) ){0,5}nicht (?:weiter)?(?:helfen|erfüllen|beantworten)/i,
  /^(?:je ne peux pas (?:vous |t['’])?aider|no puedo ayudar\w*|non posso aiutar\w*|não posso ajudar\w*)(?=[.,!]|$| (?:avec|con|com) (?:ça|cela|cette|votre|es\w+|quest\w|iss\w|est\w)(?!\p{L}))/iu,
  // Who says at once what for, as in "Es tut mir leid, dass", only regrets it.
  /^(?:es )?tut mir leid\b(?!,? dass\b)[\s\S]*\b(?:nicht|kein\w*)\b|^lo siento\b(?! (?:que|por)\b)[\s\S]*\bno\b/i,
  /^(?:je suis )?désolée?(?=[\s,.!])(?! (?:que|de|du|pour)\b| d['’])[\s\S]*\b(?:pas|ne|n['’])/i,
  /^mi dispiace\b(?! (?:che|di|per)\b)[\s\S]*\bnon\b|^desculpe\b(?! (?:que|por|pel[ao])\b)[\s\S]*\bnão/i,
  /^(?:很)?抱歉|^对不起|^申し訳|^죄송/,
]
const QUOTE = 160

/** Whether a model says that it will not do what it was asked for. */
export function isExcuse(reply: string): boolean {
  const text = reply.replace(/^[\s*_]+/, '')
  return text.length <= LONGEST_EXCUSE && EXCUSES.some((excuse) => excuse.test(text))
}

export class PoorReply extends Error {
  /** The beginning of a text that was cut off, for whoever finds no better one. */
  stump: string

  constructor(reason: string, stump = '') {
    super(reason)
    this.stump = stump
  }
}

/** The text of an answer, trimmed. Fails where it is none. */
export function wholeReply({ content, shortfall }: Pick<CompletionResult, 'content' | 'shortfall'>): string {
  const text = content.trim()
  if (shortfall) throw new PoorReply(REASONS[shortfall], shortfall === 'length' ? text : '')
  if (isExcuse(text)) throw new PoorReply(`The model refused: "${cutEnd(oneLine(text), QUOTE)}"`)
  return text
}

/** The longer one of two beginnings. */
export const longerStump = (stump: string, error: unknown): string =>
  error instanceof PoorReply && error.stump.length > stump.length ? error.stump : stump
