/**
 * A formula in a text, with its signs. As on the screen, "$5 and $10" is money and "$HOME/$USER" code: no blank stands
 * just inside of single signs, and behind them no digit and no letter but those of "$n$th".
 */
export const FORMULA =
  /\$\$[^$]+\$\$|(?<![\w$])\$(?![\s$])[^$\n]*(?<!\s)\$(?![\d${(_]|(?!(?:th|st|nd|rd|s)\b)[a-zA-Z])|\\\([^\n]{1,500}?\\\)|\\\[(?!\d+\\\])[^\n]{1,500}?\\\]/
