import x11, { type XEvent } from 'x11'
import { modifierBits } from '../combinations.ts'
import type { GrabKeys } from '../shortcuts.ts'
import { answer, type XServer } from './server.ts'

const BITS = { shift: 1, control: 4, alt: 8, super: 64 }
const MODIFIER_KEYS = BITS.shift | BITS.control | BITS.alt | BITS.super
/** A shortcut works whatever Caps Lock (2) and Num Lock (16) say, so it is taken with each of these. */
const LOCKS = [0, 2, 16, 18]

const ASYNC = 1

export function xGrabKeys(server: XServer): GrabKeys {
  const { X, root, display } = server

  async function keyOf(keysym: string): Promise<number | undefined> {
    const symbol = x11.keySyms[`XK_${keysym}`].code
    const { min_keycode: first, max_keycode: last } = display
    const rows = await answer<number[][]>((done) => X.GetKeyboardMapping(first, last - first + 1, done))
    const row = rows.findIndex((symbols) => symbols.includes(symbol))
    return row < 0 ? undefined : first + row
  }

  const grab = (key: number, modifiers: number) =>
    answer<void>((done) =>
      X.GrabKey(root, 0, modifiers, key, ASYNC, ASYNC, (error) => done(error, undefined)),
    )

  function onPress(key: number, modifiers: number, pressed: () => void): () => void {
    let releasedAt: number | undefined
    return server.watch(({ name, keycode, time, buttons = 0 }: XEvent) => {
      if (keycode !== key) return
      if (name === 'KeyRelease') releasedAt = time
      // A key that is held down repeats: it goes up and down in the same moment.
      if (name === 'KeyPress' && time !== releasedAt && (buttons & MODIFIER_KEYS) === modifiers) pressed()
    })
  }

  return async (combination, pressed) => {
    const modifiers = modifierBits(combination, BITS)
    const key = await keyOf(combination.key.keysym)
    if (!key) return
    const stopHearing = onPress(key, modifiers, pressed)
    const release = () => {
      stopHearing()
      for (const locks of LOCKS) X.UngrabKey(root, key, modifiers | locks)
    }
    try {
      for (const locks of LOCKS) await grab(key, modifiers | locks)
      return release
    } catch {
      release()
    }
  }
}
