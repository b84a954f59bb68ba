/** Every line of a checklist's body is a task. */
const TICKED = /\[x\]/i
const MARKS = /^\s*[-*]\s*(\[[ x]\]\s*)?/i

export const tasksOf = (body: string) =>
  body.split('\n').map((text, line) => ({ line, text: text.replace(MARKS, ''), isDone: TICKED.test(text) }))

export function toggled(body: string, line: number): string {
  const lines = body.split('\n')
  const text = lines[line]
  return lines
    .with(line, TICKED.test(text) ? text.replace(TICKED, '[ ]') : text.replace('[ ]', '[x]'))
    .join('\n')
}
