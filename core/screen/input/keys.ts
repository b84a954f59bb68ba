/** A key as each system knows it. */
export interface Key {
  /** As it was written. */
  name: string
  /** Windows' virtual key, and whether it is one of the extended ones. */
  vk: number
  ext: boolean
  /** Linux' input event code. */
  linux: number
  mac: number
  /** X11's name. */
  keysym: string
}

type Row = [names: string, vk: number, linux: number, mac: number, keysym: string, ext?: true]

const NAMED: Row[] = [
  ['enter return', 0x0d, 28, 36, 'Return'],
  ['escape esc', 0x1b, 1, 53, 'Escape'],
  ['tab', 0x09, 15, 48, 'Tab'],
  ['space', 0x20, 57, 49, 'space'],
  ['backspace', 0x08, 14, 51, 'BackSpace'],
  ['up', 0x26, 103, 126, 'Up', true],
  ['down', 0x28, 108, 125, 'Down', true],
  ['left', 0x25, 105, 123, 'Left', true],
  ['right', 0x27, 106, 124, 'Right', true],
  ['home', 0x24, 102, 115, 'Home', true],
  ['end', 0x23, 107, 119, 'End', true],
  ['pageup', 0x21, 104, 116, 'Prior', true],
  ['pagedown', 0x22, 109, 121, 'Next', true],
  ['insert', 0x2d, 110, 114, 'Insert', true],
  ['delete del', 0x2e, 111, 117, 'Delete', true],
  ['ctrl control', 0x11, 29, 59, 'Control_L'],
  ['shift', 0x10, 42, 56, 'Shift_L'],
  ['alt', 0x12, 56, 58, 'Alt_L'],
  ['win windows', 0x5b, 125, 55, 'Super_L', true],
  ['capslock', 0x14, 58, 57, 'Caps_Lock'],
  ['printscreen', 0x2c, 99, 105, 'Print', true],
  ['pause', 0x13, 119, 113, 'Pause'],
  ['numlock', 0x90, 69, 71, 'Num_Lock', true],
  ['minus', 0xbd, 12, 27, 'minus'],
  ['equals', 0xbb, 13, 24, 'equal'],
  ['comma', 0xbc, 51, 43, 'comma'],
  ['period', 0xbe, 52, 47, 'period'],
  ['slash', 0xbf, 53, 44, 'slash'],
  ['semicolon', 0xba, 39, 41, 'semicolon'],
  ['quote', 0xde, 40, 39, 'apostrophe'],
  ['backquote tilde', 0xc0, 41, 50, 'grave'],
  ['leftbracket', 0xdb, 26, 33, 'bracketleft'],
  ['rightbracket', 0xdd, 27, 30, 'bracketright'],
  ['backslash', 0xdc, 43, 42, 'backslash'],
]

/** Rows of the keyboard: their characters, Linux' code of the first (the others follow it) and the Mac's of each. */
const CHARACTERS: [characters: string, linux: number, mac: number[]][] = [
  ['1234567890', 2, [18, 19, 20, 21, 23, 22, 26, 28, 25, 29]],
  ['qwertyuiop', 16, [12, 13, 14, 15, 17, 16, 32, 34, 31, 35]],
  ['asdfghjkl', 30, [0, 1, 2, 3, 5, 4, 38, 40, 37]],
  ['zxcvbnm', 44, [6, 7, 8, 9, 11, 45, 46]],
]

const VK_F1 = 0x70
const LINUX_F_KEYS = [59, 60, 61, 62, 63, 64, 65, 66, 67, 68, 87, 88]
const MAC_F_KEYS = [122, 120, 99, 118, 96, 97, 98, 100, 101, 109, 103, 111]

const ROWS: Row[] = [
  ...NAMED,
  ...CHARACTERS.flatMap(([characters, first, mac]) =>
    Array.from(characters, (one, i): Row => [one, one.toUpperCase().charCodeAt(0), first + i, mac[i], one]),
  ),
  ...LINUX_F_KEYS.map((linux, i): Row => [`f${i + 1}`, VK_F1 + i, linux, MAC_F_KEYS[i], `F${i + 1}`]),
]

const KEYS = new Map(
  ROWS.flatMap(([names, vk, linux, mac, keysym, ext = false]) =>
    names.split(' ').map((name) => [name, { vk, ext, linux, mac, keysym }] as const),
  ),
)

/** Not on Windows: whoever writes Cmd+C there would not want the Windows key. */
const ALIASES = new Map([
  ['cmd', 'win'],
  ['command', 'win'],
  ['meta', 'win'],
  ['super', 'win'],
  ['option', 'alt'],
  ['opt', 'alt'],
])

const plain = (name: string) => name.toLowerCase().replace(/[\s_-]/g, '')

/** The keys of a combination such as "Alt+F4", in that order. Fails with a sentence for the model. */
export function parseKeys(combo: string, platform: string = process.platform): Key[] {
  const parts = combo.split('+').flatMap((part) => part.trim() || [])
  if (!parts.length) throw new Error('key is empty')
  return parts.map((part) => {
    const name = (platform !== 'win32' && ALIASES.get(plain(part))) || part
    const key = KEYS.get(plain(name))
    if (key) return { name, ...key }
    throw new Error(
      `unknown key "${part}". Use names like Enter, Escape, Tab, Space, Up, Down, Left, Right, F1-F12, A-Z, 0-9, Ctrl, Shift, Alt.`,
    )
  })
}
