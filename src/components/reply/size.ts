const LINE_HEIGHT = 25
const LINE_LENGTH = 90

/** About how high a text will stand, in pixels, so that the page hardly moves when it is drawn. */
export function estimatedHeight(text: string): number {
  let lines = 0
  for (const line of text.split('\n')) lines += Math.ceil(line.length / LINE_LENGTH)
  return lines * LINE_HEIGHT
}
