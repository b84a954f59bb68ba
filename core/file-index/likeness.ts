/** Two measures of how alike texts are. Each is prepared once for a query, and then takes one pass over a text. */

/** How many UTF-16 units there are. */
const UNITS = 0x10000
const WORD_BITS = 32

/** Exact within one alphabet. Among the thousands of Chinese characters two pairs rarely count as one. */
const pairAt = (text: string, at: number) => ((text.charCodeAt(at - 1) << 8) ^ text.charCodeAt(at)) % UNITS

/** The share of the different pairs of neighbouring characters that both have, from 0 to 1 (Dice's coefficient). */
export function pairLikeness(query: string): (text: string) => number {
  const inQuery = new Uint8Array(UNITS)
  for (let at = 1; at < query.length; at++) inQuery[pairAt(query, at)] = 1
  const queryPairs = inQuery.reduce((sum, one) => sum + one)
  // Numbering the texts spares clearing this for each.
  const lastSeenIn = new Uint32Array(UNITS)
  let number = 0
  return (text) => {
    number++
    let pairs = 0
    let shared = 0
    for (let at = 1; at < text.length; at++) {
      const pair = pairAt(text, at)
      if (lastSeenIn[pair] === number) continue
      lastSeenIn[pair] = number
      pairs++
      shared += inQuery[pair]
    }
    return shared && (2 * shared) / (queryPairs + pairs)
  }
}

/**
 * The Levenshtein distance, by Myers' bit vectors (1999). In the usual table neighbouring cells differ by one
 * at most, so a column of 32 is two words, where it rises and where it falls, and takes a few operations.
 */
export function editDistance(query: string): (text: string) => number {
  const blocks = Array.from({ length: Math.ceil(query.length / WORD_BITS) }, (_, block) => {
    const piece = query.slice(block * WORD_BITS, (block + 1) * WORD_BITS)
    const placesOf = new Int32Array(UNITS)
    for (let at = 0; at < piece.length; at++) placesOf[piece.charCodeAt(at)] |= 1 << at
    return { placesOf, lastRow: piece.length - 1 }
  })
  // The steps along the last row of one block, from which the next one starts.
  const steps = new Int8Array(UNITS)
  return (text) => {
    steps.fill(1, 0, text.length)
    for (const { placesOf, lastRow } of blocks) {
      let rises = -1
      let falls = 0
      for (let at = 0; at < text.length; at++) {
        const cameDown = steps[at] >>> 31
        const cameUp = -steps[at] >>> 31
        const matches = placesOf[text.charCodeAt(at)]
        const vertical = matches | falls
        const horizontal = ((((matches | cameDown) & rises) + rises) ^ rises) | matches | cameDown
        const up = falls | ~(horizontal | rises)
        const down = rises & horizontal
        steps[at] = ((up >>> lastRow) & 1) - ((down >>> lastRow) & 1)
        const upAbove = (up << 1) | cameUp
        rises = (down << 1) | cameDown | ~(vertical | upAbove)
        falls = upAbove & vertical
      }
    }
    let distance = query.length
    for (let at = 0; at < text.length; at++) distance += steps[at]
    return distance
  }
}
