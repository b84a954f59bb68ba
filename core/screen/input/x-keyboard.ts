/**
 * On X11 a character needs a key. xdotool borrows one by itself, but gives it back before a busy program has looked
 * it up, and types "ü" for "Ü". So we borrow the keys that no layout uses, each for as long as we can.
 */
import { promisify } from 'node:util'
import { sleep } from '../../../common/time.ts'

/** Milliseconds for the program in front to read the last character, before its key means nothing again. */
const TO_BE_READ = 1000
/** xdotool takes a smaller number for that digit. */
const FIRST_KEY = 10
const NO_SYMBOL = 0
const LAST_LATIN = 0xff
const UNICODE = 0x1000000
const CAPS_LOCK = 0b10

export interface XKeyboard extends AsyncDisposable {
  /** Whether xdotool types it without borrowing a key: it is plain ASCII, and the person's layout has it. */
  has(character: string): boolean
  isCapsLockOn(): Promise<boolean>
  /** The number of a key that types this character now; none where no key is free. */
  keyFor(character: string): Promise<number | undefined>
}

export async function openXKeyboard(): Promise<XKeyboard> {
  const { default: x11 } = await import('x11')
  const { client: X, max_keycode: last, screen } = await promisify(x11.createClient)()
  X.on('error', () => {})
  const readKeys = (first: number, count: number) => promisify(X.GetKeyboardMapping.bind(X))(first, count)
  const rows = await readKeys(FIRST_KEY, last - FIRST_KEY + 1)
  const free = rows.flatMap((symbols, row) => (symbols.some(Boolean) ? [] : FIRST_KEY + row))
  const onKeys = new Set(rows.flat())
  /** The one that has rested longest comes first. */
  const lent = new Map<string, number>()

  async function bind(key: number, symbol: number): Promise<void> {
    X.ChangeKeyboardMapping(key, 2, [symbol, symbol])
    // With the answer to this, the server has done it.
    await readKeys(key, 1)
  }

  return {
    has: (character) =>
      character === '\t' || (/[ -~]/.test(character) && onKeys.has(character.charCodeAt(0))),
    async isCapsLockOn() {
      const { keyMask } = await promisify(X.QueryPointer.bind(X))(screen[0].root)
      return !!(keyMask & CAPS_LOCK)
    },
    async keyFor(character) {
      const known = lent.get(character)
      const [oldest] = lent.keys()
      const key = known ?? free.pop() ?? lent.get(oldest)
      if (key === undefined) return
      lent.delete(lent.get(oldest) === key ? oldest : character)
      lent.set(character, key)
      const number = character.codePointAt(0)!
      if (!known) await bind(key, number <= LAST_LATIN ? number : UNICODE + number)
      return key
    },
    async [Symbol.asyncDispose]() {
      if (lent.size) await sleep(TO_BE_READ)
      for (const key of lent.values()) await bind(key, NO_SYMBOL)
      X.terminate()
    },
  }
}
