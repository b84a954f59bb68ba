/**
 * How a formula begins. "Mario ($), Luna ($$)" and "Mario: $$, Luna: $$" are prices, and "$5 and $10" is money:
 * no blank stands just inside of its signs.
 */
const START = String.raw`(?=[\p{L}\p{N}\p{Sm}\p{Ps}\\^_\-]|\.\d)`
/** Any signs but the dollar; a backslash takes the next one with it. */
const INNER = String.raw`(?:\\[^]|[^$\\])+`
const TIGHT = String.raw`${START}${INNER}(?<!\s)`
/**
 * A power, a command of TeX or an equation. No price has these beside it, so a formula that does may have blanks within
 * its signs: "$ a^2 $", "$$ P = R - C $$". But "$ 5 = € 4.60, $ 10 = € 9.20" are prices.
 */
const POWER = String.raw`\\[a-zA-Z]|\^`
const SURELY_TEX = String.raw`(?=[^$]*(?:${POWER}|[^\s$]\s*=\s*[^\s$]))`
/** How no variable of a program goes on: "m$^2$", "10$\times$10", "CO$_2$", "x$_{max}$", "k$_B$T", "p$K_a$" */
const IN_WORD = String.raw`(?=\^|\\|_[{\d]|_[a-zA-Z]\$|[a-zA-Z][_^][a-zA-Z\d]\$(?![\w({]))`

/** An escaped sign opens none: of many, each would be followed to the end of the text. */
const IN_LINE = [
  String.raw`(?<!\\)\$\$(?:${SURELY_TEX}${INNER}|${TIGHT})\$\$(?!\$)`,
  String.raw`(?<![\w$\\])\$ (?=[^$\n]*(?:${POWER}))[^$\n]+ \$(?![\w$])`,
  String.raw`(?<![$\\])\$${IN_WORD}${TIGHT}\$(?![\\^_$])`,
  // "Triangle $ABC$'s sides", but not '$name$' in a template
  String.raw`(?<![\w$\\'"])\$${TIGHT}\$(?=')`,
  // "$HOME/$USER" and "$dir$name" are code, "$n$th" is not: a word goes on behind a letter, not behind another word.
  String.raw`(?<![\w$\\])\$${TIGHT}\$(?![\d$\{\(_])(?:(?<=[\p{L}\p{N})}\]]\$)(?<!\p{L}{3}\$)|(?![a-zA-Z'"]))`,
].join('|')

/** A formula in a text, with its signs. */
export const FORMULA = new RegExp(
  [
    // On lines of its own
    String.raw`(?<=(?:^|\n)[ \t]*)\$\$${INNER}\$\$(?=[ \t]*(?:\n|$))`,
    IN_LINE,
    String.raw`\\\([^\n]{1,500}?\\\)|\\\[(?!\d+\\\])[^\n]{1,500}?\\\]`,
  ].join('|'),
  'u',
)

/** Whether these dollar signs, and what they hold, are a formula where they stand between these characters. */
export function isFormula(signs: string, before: string, after: string): boolean {
  const formula = new RegExp(IN_LINE, 'uy')
  formula.lastIndex = before.length
  return formula.exec(before + signs + after)?.[0] === signs
}

/** A formula without its signs. */
export const texOf = (signs: string): string => signs.replace(/^(?:\$\$?|\\[([])|(?:\$\$?|\\[)\]])$/g, '')
