import x11, { type XEvent } from 'x11'
import { answer, type XServer } from './server.ts'

const SHIFT = 1
const CONTROL = 4
const ALT = 8
const SUPER = 64
const MODIFIERS: Record<string, number> = {
  CommandOrControl: CONTROL,
  CmdOrCtrl: CONTROL,
  Control: CONTROL,
  Ctrl: CONTROL,
  Shift: SHIFT,
  Alt: ALT,
  Option: ALT,
  Super: SUPER,
  Meta: SUPER,
}
/** A shortcut works whatever Caps Lock (2) and Num Lock (16) say, so it is taken with each of these. */
const LOCKS = [0, 2, 16, 18]
const MODIFIER_KEYS = SHIFT | CONTROL | ALT | SUPER

/** Keys whose name is not what they type. */
const KEY_NAMES: Record<string, string> = {
  Enter: 'Return',
  Backspace: 'BackSpace',
  PageUp: 'Prior',
  PageDown: 'Next',
  Plus: 'plus',
  Space: 'space',
}

const ASYNC = 1

interface Bound {
  key: number
  modifiers: number
  pressed(): void
}

/** Key combinations that reach the program wherever the person is. */
export function xShortcuts(server: XServer) {
  const { X, root, display } = server
  const bound: Bound[] = []
  let released: XEvent | undefined

  server.watch((event) => {
    if (event.name === 'KeyRelease') released = event
    if (event.name !== 'KeyPress') return
    // A key that is held down repeats: it goes up and down in the same moment.
    if (released?.keycode === event.keycode && released?.time === event.time) return
    const modifiers = event.buttons! & MODIFIER_KEYS
    bound.find((one) => one.key === event.keycode && one.modifiers === modifiers)?.pressed()
  })

  async function keyOf(name: string): Promise<number | undefined> {
    const { keySyms } = x11
    const named = keySyms[`XK_${KEY_NAMES[name] ?? (name.length === 1 ? name.toLowerCase() : name)}`]
    const symbol = typeof named === 'object' ? named.code : (named ?? name.charCodeAt(0))
    const { min_keycode: first, max_keycode: last } = display
    const rows = await answer<number[][]>((done) => X.GetKeyboardMapping(first, last - first + 1, done))
    const row = rows.findIndex((symbols) => symbols.includes(symbol))
    return row < 0 ? undefined : first + row
  }

  const grab = (key: number, modifiers: number) =>
    answer<void>((done) =>
      X.GrabKey(root, 0, modifiers, key, ASYNC, ASYNC, (error) => done(error, undefined)),
    )

  return {
    /** False when another program has the combination, or no key has its name. */
    async bind(combination: string, pressed: () => void): Promise<boolean> {
      const parts = combination.split('+')
      const modifiers = parts.slice(0, -1).reduce((sum, name) => sum | MODIFIERS[name], 0)
      const key = await keyOf(parts.at(-1)!)
      if (!key) return false
      try {
        for (const locks of LOCKS) await grab(key, modifiers | locks)
      } catch {
        for (const locks of LOCKS) X.UngrabKey(root, key, modifiers | locks)
        return false
      }
      bound.push({ key, modifiers, pressed })
      return true
    },
    releaseAll(): void {
      for (const { key, modifiers } of bound.splice(0)) {
        for (const locks of LOCKS) X.UngrabKey(root, key, modifiers | locks)
      }
    },
  }
}
