/** Where a file that is no text nearly always holds a zero. */
const START = 8000

/** The encoding of a text that begins with a byte order mark, as those of Windows programs do. */
export function markedEncoding([first, second]: Uint8Array): 'utf-16le' | 'utf-16be' | undefined {
  if (first === 0xff && second === 0xfe) return 'utf-16le'
  if (first === 0xfe && second === 0xff) return 'utf-16be'
}

export const isBinary = (bytes: Uint8Array): boolean =>
  !markedEncoding(bytes) && bytes.subarray(0, START).includes(0)
