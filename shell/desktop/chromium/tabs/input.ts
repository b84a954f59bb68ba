import { MODIFIERS, type PageInput } from '../../../../common/browser.ts'
import { keyNamed } from '../../combinations.ts'
import type { Session } from '../protocol.ts'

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

/** Where the key lies on a keyboard, as far as its name tells. The engine edits and scrolls by the number. */
function placeOf(key: string) {
  const sign = SIGNS.find(([signs]) => signs.includes(key))
  if (sign) return { code: sign[1], windowsVirtualKeyCode: sign[2] }
  const known = keyNamed(key.replace('Arrow', ''))
  if (!known) return {}
  const code = key.length > 1 ? key : `${/\d/.test(key) ? 'Digit' : 'Key'}${key.toUpperCase()}`
  return { code, windowsVirtualKeyCode: known.vk }
}
