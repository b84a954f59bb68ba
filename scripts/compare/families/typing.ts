/** Typing in the window after a click here or there: where does the text go? */
export { lanes, use } from './enter.ts'

const then = (...first: string[]) => ['type One', ...first, 'type  two']

// biome-ignore format: each use is a line
export const uses: Record<string, string[]> = {
  'typing on after Copy code': then('click Copy code'),
  'typing on after a tick': then('click Task: milk'),
  'typing on after a click on the answer': then('click A long text'),
  'typing on after a selected word': then('double-click A long text'),
  'typing on after hiding the chat list': then('click Hide chat list'),
  'typing on after the browser panel': then('click Show browser'),
  'typing on after the workflows': then('click Show workflows'),
  'typing on after the people': then('click Show People panel'),
  'typing on after Settings and back': then('click Settings', 'key Escape'),
  'typing on after the palette': then('key Control+k', 'key Escape'),
  'typing without a click': ['type Hello'],
}
