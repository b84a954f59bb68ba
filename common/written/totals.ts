/** How people call the last row of a list, which sums up the others. */

/** In the label of a row whose numbers add up, any of these will do. */
const TOTAL_WORD =
  /total|gesamt|overall|(?<!\p{L})(sum|summe|somme|suma|soma|Σ)(?!\p{L})|totaal|итого|всего|合計|合计|总计/iu
const TOTAL =
  '^(?:grand |sub-?)?(?:totals?|sum|summe|gesamt|gesamtsumme|insgesamt|endsumme|zwischensumme|somme|totale|totaal|suma|soma|итого|всего|合計|合计|总计)'
/** "Total", and as spreadsheet programs call the sum of a group: "North Total", "Nord Ergebnis". */
const SAYS_TOTAL = new RegExp(
  String.raw`${TOTAL}\s*[:=]?$|\s(?:sub)?(?:total|ergebnis|gesamt|summe|somme|totale|totaal)$|^gesamtergebnis$`,
  'iu',
)

export const hasTotalWord = (label: string): boolean => TOTAL_WORD.test(label)

/** Whether the label says nothing else. */
export const isTotalLabel = (label: string): boolean => SAYS_TOTAL.test(label.trim())
