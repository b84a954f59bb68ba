/**
 * On X11 a character needs a key. xdotool borrows one by itself, but gives it back before a busy program has looked
 * it up, and types "ü" for "Ü". So we borrow the keys that no layout uses, each for as long as we can.
 */
import { promisify } from 'node:util'
import type { XClient, XEvent } from 'x11'
import { sleep, withTimeout } from '../../../common/time.ts'

/** Milliseconds for the program in front to read the last character, before its key means nothing again. */
const TO_BE_READ = 1000
/** xdotool takes a smaller number for that digit. */
const FIRST_KEY = 10
const NO_SYMBOL = 0
const LAST_LATIN = 0xff
const UNICODE = 0x1000000
const CAPS_LOCK = 0b10
/** Milliseconds for a program that is still busy with its first key. A hanging one holds nobody up for longer. */
const BUSY = 3000
/** More for what a program puts off the first time. */
const FIRST_TIME = 300
const SUBSTRUCTURE_NOTIFY = 0x80000
const ANY_TYPE = 0
/** In 32-bit words. */
const LONGEST_PROPERTY = 64

export interface XKeyboard extends AsyncDisposable {
  /** Whether xdotool types the character without borrowing a key: plain ASCII that the person's layout has. */
  has(character: string): boolean
  isCapsLockOn(): Promise<boolean>
  /** The number of a key that types this character now; none where no key is free. */
  keyFor(character: string): Promise<number | undefined>
  /** Waits until the program in front has dealt with the keys so far, if it is one that tells. */
  keysDone(): Promise<void>
}

export async function openXKeyboard(): Promise<XKeyboard> {
  const { default: x11 } = await import('x11')
  const { client: X, max_keycode: last, screen } = await promisify(x11.createClient)()
  X.on('error', () => {})
  const readKeys = (first: number, count: number) => promisify(X.GetKeyboardMapping.bind(X))(first, count)
  const rows = await readKeys(FIRST_KEY, last - FIRST_KEY + 1)
  const free = rows.flatMap((symbols, row) => (symbols.some(Boolean) ? [] : FIRST_KEY + row))
  const onKeys = new Set(rows.flat())
  /** The borrowed keys; the one that has rested longest comes first. */
  const lent = new Map<string, number>()
  let questions = 0
  /** Whether the program in front tells how far it is. */
  let answers = true

  async function bind(key: number, symbol: number): Promise<void> {
    X.ChangeKeyboardMapping(key, 2, [symbol, symbol])
    // With the answer to this, the server has done it.
    await readKeys(key, 1)
  }

  return {
    has: (character) => /[ -~]/.test(character) && onKeys.has(character.charCodeAt(0)),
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
    async keysDone() {
      if (!answers) return
      const isFirst = !questions
      answers = await isThroughQueue(X, screen[0].root, ++questions)
      if (answers && isFirst) await sleep(FIRST_TIME)
    },
    async [Symbol.asyncDispose]() {
      if (lent.size) await sleep(TO_BE_READ)
      for (const key of lent.values()) await bind(key, NO_SYMBOL)
      X.terminate()
    },
  }
}

/**
 * Window managers ask programs in this way whether they still live: the answer comes in turn, after the keys before
 * it. False when the program in front does not know the question, or hangs.
 */
async function isThroughQueue(X: XClient, root: number, stamp: number): Promise<boolean> {
  const [active, protocols, ping] = await Promise.all(
    ['_NET_ACTIVE_WINDOW', 'WM_PROTOCOLS', '_NET_WM_PING'].map((name) =>
      promisify(X.InternAtom.bind(X))(false, name),
    ),
  )
  const read = async (id: number, property: number) => {
    const { data } = await promisify(X.GetProperty.bind(X))(0, id, property, ANY_TYPE, 0, LONGEST_PROPERTY)
    return Array.from({ length: data.length / 4 }, (_, index) => data.readUInt32LE(4 * index))
  }
  const [window] = await read(root, active)
  if (!window || !(await read(window, protocols)).includes(ping)) return false

  const { promise, resolve } = Promise.withResolvers<boolean>()
  const listen = ({ name, data }: XEvent) =>
    name === 'ClientMessage' && data?.[0] === ping && data[1] === stamp && resolve(true)
  X.ChangeWindowAttributes(root, { eventMask: SUBSTRUCTURE_NOTIFY })
  X.on('event', listen)
  X.SendClientMessage(window, window, protocols, 32, [ping, stamp, window], 0)
  return withTimeout(promise, BUSY)
    .catch(() => false)
    .finally(() => X.off('event', listen))
}
