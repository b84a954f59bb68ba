/**
 * What a formula begins with. "Mario ($), Luna ($$)" and "Mario: $$, Luna: $$" are prices, and "$5 and $10" is money:
 * no blank stands just inside of its signs.
 */
export const FORMULA_START = /^(?:[\p{L}\p{N}\p{Sm}\p{Ps}\\^_-]|\.\d)/u
/**
 * An equation, a power or a command of TeX. No price has these beside it, so a formula that does may have blanks within
 * its signs: "$$ P = R - C $$".
 */
export const SURELY_TEX = /\\[a-zA-Z]|\^|[^\s$]\s*=\s*[^\s$]/

const start = FORMULA_START.source.slice(1)
const TEX_AHEAD = `(?=[^$]*(?:${SURELY_TEX.source}))`

/**
 * A formula in a text, with its signs. As on the screen, "$HOME/$USER" is code: behind single signs stands no digit and
 * no letter but those of "$n$th".
 */
export const FORMULA = new RegExp(
  [
    // On lines of its own
    String.raw`(?<=(?:^|\n)[ \t]*)\$\$[^$]+\$\$(?=[ \t]*(?:\n|$))`,
    String.raw`\$\$(?:${TEX_AHEAD}[^$]+|(?=${start})[^$]*(?<!\s))\$\$(?!\$)`,
    String.raw`(?<![\w$])\$(?=${start})[^$\n]*(?<!\s)\$(?![\d$\{\(_]|(?!(?:th|st|nd|rd|s)\b)[a-zA-Z])`,
    String.raw`\\\([^\n]{1,500}?\\\)|\\\[(?!\d+\\\])[^\n]{1,500}?\\\]`,
  ].join('|'),
  'u',
)

/** A formula without its signs. */
export const texOf = (signs: string): string => signs.replace(/^(?:\$\$?|\\[([])|(?:\$\$?|\\[)\]])$/g, '')
