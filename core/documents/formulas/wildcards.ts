/** Texts such as "Rent*", where "?" is any letter, and "~*" a star. */
export const hasWildcards = (text: string): boolean => /[*?~]/.test(text)

/** Goes on letter by letter and back to the last star: a pattern of strangers holds nobody up, as one for RegExp would. */
export function fitsWildcards(given: string, pattern: string): boolean {
  const text = [...given.toLowerCase()]
  const signs = pattern.toLowerCase().match(/~[*?~]|./gsu) ?? []
  let [at, sign, star, back] = [0, 0, -1, 0]
  while (at < text.length) {
    const wanted = signs[sign]
    if (wanted === '*') {
      star = sign++
      back = at
    } else if (wanted === '?' || wanted?.at(-1) === text[at]) {
      at++
      sign++
    } else if (star >= 0) {
      sign = star + 1
      at = ++back
    } else return false
  }
  return signs.slice(sign).every((rest) => rest === '*')
}
