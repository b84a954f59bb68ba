import { MODIFIERS, type PageInput } from '../../common/browser.ts'

/** As a keyboard event names them. */
const NAMED_KEYS = [
  ...'Enter Tab Escape Backspace Delete Insert PageUp PageDown Home End Shift Control Alt Meta'.split(' '),
  ...['Up', 'Down', 'Left', 'Right'].map((direction) => `Arrow${direction}`),
  ...Array.from({ length: 12 }, (_, index) => `F${index + 1}`),
]
const OTHER_NAMES = {
  return: 'Enter',
  esc: 'Escape',
  up: 'ArrowUp',
  down: 'ArrowDown',
  left: 'ArrowLeft',
  right: 'ArrowRight',
  space: ' ',
}
const KEYS = new Map([
  ...NAMED_KEYS.map((key) => [key.toLowerCase(), key] as const),
  ...Object.entries(OTHER_NAMES),
])

const { control, meta, alt } = MODIFIERS
const HELD_KEYS = new Map(
  Object.entries({ ...MODIFIERS, ctrl: control, cmd: meta, command: meta, option: alt }),
)

const plain = (name: string) => name.toLowerCase().replace(/[ _]/g, '')

/** The engine takes any word for a key, and does nothing with it. */
function refuse(name: string): never {
  throw new Error(
    `There is no key "${name}". Name one such as Enter, PageDown or ctrl+a; browser_type writes text.`,
  )
}

/** A key or shortcut as somebody writes it: "Enter", "page down", "ctrl+a". */
export function keyInput(written: string): PageInput {
  // A plus that nothing follows is the key itself.
  const names = written.split(/\+(?!\s*$)/).map((name) => name.trim())
  const main = names.pop() || ' '
  const key = [...main].length === 1 ? main : (KEYS.get(plain(main)) ?? refuse(main))
  const modifiers = names.reduce((bits, name) => bits | (HELD_KEYS.get(plain(name)) ?? refuse(name)), 0)
  return { type: 'key', key, modifiers }
}
