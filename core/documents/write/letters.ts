/** Letters of East Asia are twice as wide. */
const WIDE_LETTERS = /[\u2e80-\ud7af\uff01-\uff60]/g

/** How wide a line is, in average letters. */
export const lettersIn = (line: string): number => line.length + (line.match(WIDE_LETTERS)?.length ?? 0)
