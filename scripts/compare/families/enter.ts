/** Enter in the window after a click here or there, on a chat with one answer: is the message sent? */
import type { Program } from '../program.ts'
import { handsIn } from '../window.ts'

const after = (...first: string[]) => ['type A new question', ...first, 'key Enter']

export const lanes = 3
// biome-ignore format: each use is a line
export const uses: Record<string, string[]> = {
  'write and press Enter': after(),
  'write two lines': ['type One', 'key Shift+Enter', 'type Two', 'key Enter'],
  'write and click Send': ['type A new question', 'click Send'],
  'Enter after Copy code': after('click Copy code'),
  'Enter after Copy reply': after('click Copy reply'),
  'Enter after Copy message': after('click Copy message'),
  'Enter after Bookmark': after('click Bookmark message'),
  'Enter after Pin': after('click Pin message'),
  'Enter after a rating': after('click Rate this answer helpful'),
  'Enter after sorting a table': after('click Sort by A'),
  'Enter after a tick': after('click Task: milk'),
  'Enter after a click on the answer': after('click A long text'),
  'Enter after hiding the chat list': after('click Hide chat list'),
  'Enter after hiding the agents': after('click Hide agents'),
  'Enter after turning the tools off': after('click Tools on'),
  'Enter after Settings and back': after('click Settings', 'key Escape'),
  'Enter after a look at the models': after('click Chat model', 'key Escape'),
  'Enter while a menu is open': after('click Make a file'),
  'Enter after a menu was closed': after('click Make a file', 'key Escape'),
  'Enter after opening the schedule': after('click Show schedule'),
  'Enter after opening the browser': after('click Show browser'),
  'Enter after a selected word': after('double-click A long text'),
}

export const use = (program: Program, gestures: string[], { name }: { name: string }) =>
  handsIn(program, gestures, name)
