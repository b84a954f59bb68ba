const HOW = String.raw`how|wie|comment|c[oó]mo|come(?=[^?]*\?)|как`
const OTHERS = String.raw`what|which|why|who(?:se)?|when|where|is|are|was|were|does|did|should|welche\p{L}*|warum|wieso|wer|wann|wo|ist|sind|hat|quel(?:le)?s?|pourquoi|qui|où|qué|cuál|quién|qual|quale|perché|что|какой|почему|кто`

const beginningWith = (words: string) => new RegExp(String.raw`^[^\p{L}\d]*(?:${words})(?!\p{L})`, 'iu')

const ASKS_HOW = beginningWith(HOW)
const ASKS = beginningWith(`${HOW}|${OTHERS}`)

/** Who asks this wants to do it, or to understand it. */
export const asksHow = (text: string): boolean => ASKS_HOW.test(text)

/** Who asks this wants to know something, not to have it done. */
export const asksToKnow = (text: string): boolean => ASKS.test(text)
