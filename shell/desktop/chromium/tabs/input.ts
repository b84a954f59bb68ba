import { MODIFIERS, type PageInput } from '../../../../common/browser.ts'
import type { Session } from '../protocol.ts'

/** The engine edits and scrolls by a key's number, not by its name. */
const KEY_CODES: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Escape: 27,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Insert: 45,
  Delete: 46,
  ...Object.fromEntries(Array.from({ length: 12 }, (_, index) => [`F${index + 1}`, 112 + index])),
}

/** Many a field for amounts or dates takes only the keys with certain numbers. */
const SIGNS: [signs: string, code: string, number: number][] = [
  [' ', 'Space', 32],
  [';:', 'Semicolon', 186],
  ['=+', 'Equal', 187],
  [',<', 'Comma', 188],
  ['-_', 'Minus', 189],
  ['.>', 'Period', 190],
  ['/?', 'Slash', 191],
  ['`~', 'Backquote', 192],
  ['[{', 'BracketLeft', 219],
  ['\\|', 'Backslash', 220],
  [']}', 'BracketRight', 221],
  [`'"`, 'Quote', 222],
]

/** On macOS the engine leaves these to the system, which hears nothing of such a key. */
const EDITING: Record<string, string | undefined> = { a: 'selectAll', ArrowDown: 'moveToEndOfDocument' }

const MOUSE = { move: 'mouseMoved', press: 'mousePressed', release: 'mouseReleased' } as const

/** Hands the page an event as if it came from a mouse or a keyboard. */
export async function sendInput(session: Session, input: PageInput): Promise<void> {
  if (input.type === 'text') await session.send('Input.insertText', { text: input.text })
  else if (input.type === 'key') await pressKey(session, input.key, input.modifiers)
  else if (input.type === 'wheel')
    await session.send('Input.dispatchMouseEvent', { ...input, type: 'mouseWheel' })
  else {
    const { type, x, y, button = 'none', count: clickCount, modifiers } = input
    await session.send('Input.dispatchMouseEvent', { type: MOUSE[type], x, y, button, clickCount, modifiers })
  }
}

async function pressKey(session: Session, key: string, modifiers = 0): Promise<void> {
  const isCharacter = [...key].length === 1 && !(modifiers & ~MODIFIERS.shift)
  const text = key === 'Enter' ? '\r' : isCharacter ? key : undefined
  const event = { key, modifiers, ...placeOf(key) }
  const command = process.platform === 'darwin' && modifiers === MODIFIERS.meta && EDITING[key]
  const commands = command ? [command] : undefined
  const type = text ? 'keyDown' : 'rawKeyDown'
  await session.send('Input.dispatchKeyEvent', { ...event, type, text, commands })
  await session.send('Input.dispatchKeyEvent', { ...event, type: 'keyUp' })
}

/** Where the key lies on a keyboard, as far as its name tells. */
function placeOf(key: string) {
  const sign = SIGNS.find(([signs]) => signs.includes(key))
  if (sign) return { code: sign[1], windowsVirtualKeyCode: sign[2] }
  if (Object.hasOwn(KEY_CODES, key)) return { code: key, windowsVirtualKeyCode: KEY_CODES[key] }
  if (!/^[a-z\d]$/i.test(key)) return {}
  const capital = key.toUpperCase()
  return {
    code: `${/\d/.test(key) ? 'Digit' : 'Key'}${capital}`,
    windowsVirtualKeyCode: capital.charCodeAt(0),
  }
}
