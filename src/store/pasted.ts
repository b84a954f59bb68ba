/** The newest texts that were pasted into this window. */
const pasted: string[] = []
const MOST_KEPT = 20

export function rememberPasted({ clipboardData }: ClipboardEvent): void {
  pasted.push(clipboardData?.getData('text/plain') ?? '')
  if (pasted.length > MOST_KEPT) pasted.shift()
}

/** Whether a line that was pasted stands in a text. An address, a number or a word alone wishes nothing of anybody. */
export const holdsPasted = (text: string): boolean =>
  pasted.some((one) => one.split('\n').some((line) => /\S\s+\S/.test(line) && text.includes(line.trim())))
