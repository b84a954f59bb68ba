/** How letters and contracts end. Nobody wants a new clause below that. */

/** Two may stand beside each other. */
const LINE_TO_SIGN = /_{5,}|\.{10,}|…{4,}|^.{0,20}\b(?:signature|unterschrift)\b.{0,20}(?:\s{2}|\t|$)/imu

/** Words before the name at the end of a letter. */
const GREETINGS = [
  'yours|sincerely|regards|(?:kind|best|warm)(?:est)? (?:regards|wishes)',
  'mit (?:freundlichen|besten|herzlichen|lieben) grüßen|(?:viele|liebe|beste|herzliche) grüße|hochachtungsvoll',
  'cordialement|atentamente|(?:un )?(?:cordial )?saludos?|(?:cordiali|distinti) saluti|met vriendelijke groet',
]
/** Alone on its line, perhaps with the name. */
const GREETING = new RegExp(String.raw`^(?:${GREETINGS.join('|')})(?!\p{L}).{0,40}$`, 'imu')

/** How people thank, at the end of a letter or on a last slide. */
export const THANKS =
  '(?:many |vielen |muchas )?(?:thanks|thank you|danke?|merci|gracias|grazie|obrigad[oa]|bedankt)'
/** It ends a letter where only a name follows: below "Thank you for your order!" may stand a bank account. */
const THANKING = new RegExp(String.raw`^${THANKS}(?!\p{L}).{0,60}$`, 'iu')
const NAME = /^\p{Lu}[\p{L}.'’-]*(?: (?:(?:and|und|&|y|et|e) )?\p{Lu}[\p{L}.'’-]*){0,3}$/u

/** What is added below a name, as "P.S." or "PPS:". */
const POSTSCRIPT = /^\W*p+\.? ?s\b/iu

/** A line to sign on, the end of a letter, or what may follow it. */
export const isSignature = (text: string): boolean =>
  [LINE_TO_SIGN, GREETING, POSTSCRIPT].some((pattern) => pattern.test(text))

/** The first of the last texts of a document that belongs to its end, if they have one. */
export function signatureIn(texts: string[]): string | undefined {
  const [thanks = '', name = ''] = texts
    .join('\n')
    .split(/\s*\n\s*/)
    .slice(-2)
  const isThanked = THANKING.test(thanks) && NAME.test(name)
  return texts.find(isSignature) ?? (isThanked ? thanks : undefined)
}
