/** How letters and contracts end. */
import { cutLine, oneLine } from '../../../common/text.ts'
import { refuse } from '../model.ts'
import { isShortLine } from './headings.ts'

/** Two may stand beside each other. */
const LINE_TO_SIGN = /_{5,}|\.{10,}|…{4,}|^.{0,20}\b(?:signature|unterschrift)\b.{0,20}(?:\s{2}|\t|$)/imu

/** How people thank, at the end of a letter or on a last slide. */
export const THANKS =
  '(?:many |vielen |muchas )?(?:thanks|thank you|danke?|merci|gracias|grazie|obrigad[oa]|bedankt)'
const NAME = String.raw`\p{Lu}[\p{L}.'’-]*(?: (?:(?:and|und|&|y|et|e) )?\p{Lu}[\p{L}.'’-]*){0,3}`

/** Alone on its line, perhaps with the name. Thanks end a letter only where a name is all that follows. */
const GREETINGS = [
  'yours|sincerely|regards|(?:kind|best|warm)(?:est)? (?:regards|wishes)',
  'mit (?:freundlichen|besten|herzlichen|lieben) grüßen|(?:viele|liebe|beste|herzliche) grüße|hochachtungsvoll',
  'cordialement|atentamente|(?:un )?(?:cordial )?saludos?|(?:cordiali|distinti) saluti|met vriendelijke groet',
]
const GREETING = new RegExp(String.raw`^(?:${GREETINGS.join('|')})(?!\p{L}).{0,40}$`, 'imu')
const THANKING = new RegExp(String.raw`^(?i:${THANKS})(?!\p{L}).{0,60}\s*\n\s*${NAME}\s*$`, 'u')

/** What is added below a name, as "P.S." or "PPS:". */
const POSTSCRIPT = /^\W*p+\.? ?s\b/iu

const MAX_LABEL = 40
const LAST_WORDS = 5
/** So many paragraphs may take names, places and days beside the signatures. */
const MAX_SIGNED = 8

/**
 * Where a text goes that is to end the others: above the greeting of a letter. "Encl.: passport", a name and a postscript
 * follow it. Nobody wants a clause below the lines to sign on, and where these begin is not known for sure.
 */
export function endOf(texts: string[], text: string): number {
  if (LINE_TO_SIGN.test(text) || POSTSCRIPT.test(text) || !texts.length) return texts.length
  const start = Math.max(0, texts.length - MAX_SIGNED)
  const ending = texts.slice(start)
  const signed = ending.findIndex((own) => LINE_TO_SIGN.test(own) || own.search(GREETING) > 0)
  if (signed >= 0) {
    const above = oneLine(texts[start + signed - 1] ?? '')
      .split(' ')
      .slice(-LAST_WORDS)
      .join(' ')
    refuse(
      `the text ends with a signature ("${cutLine(ending[signed], MAX_LABEL)}"). Say where the new paragraph goes: "after" takes the last words of the paragraph before it${above && `, such as "${above}"`}.`,
    )
  }
  const greeting = ending.findIndex(
    (own, i) => GREETING.test(own) || THANKING.test(ending.slice(i).join('\n')),
  )
  return greeting < 0 || isShortLine(text) ? texts.length : start + greeting
}
