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

/** What is added below a name, as "P.S." or "PPS:". */
const POSTSCRIPT = /^\W*p+\.? ?s\b/iu

/** A line to sign on, the end of a letter, or what may follow it. */
export const isSignature = (text: string): boolean =>
  [LINE_TO_SIGN, GREETING, POSTSCRIPT].some((pattern) => pattern.test(text))
