/**
 * Key combinations as the settings hold them: "ctrl+shift+o". `ctrl` is the key that commands go with: Cmd on
 * an Apple device, Ctrl elsewhere.
 */
import { isRecord } from './records.ts'

/** The bindable commands and their keys until the person changes them; the first match in this order wins. */
export const defaultKeyBindings: Record<string, string> = {
  'toggle-palette': 'ctrl+k',
  'open-shortcuts': 'ctrl+/',
  'new-chat': 'ctrl+shift+o',
  'toggle-agents': 'ctrl+shift+a',
  'toggle-browser': 'ctrl+shift+b',
  'open-settings': 'ctrl+shift+s',
  'toggle-tools': 'ctrl+shift+t',
  stop: 'ctrl+shift+x',
  regenerate: 'ctrl+shift+r',
  'export-chat': 'ctrl+shift+e',
  'toggle-media': 'ctrl+shift+m',
  dictate: 'ctrl+shift+d',
}

/** Commands by the keys that work while the person types, and whatever the bindings say. */
export const fixedCombos: Record<string, string> = {
  'ctrl+k': 'toggle-palette',
  'ctrl+/': 'open-shortcuts',
  'ctrl+shift+/': 'open-shortcuts', // where "/" itself takes Shift
  'ctrl+shift+f': 'find-files',
}

/** The fixed combinations, and those that the program's window takes before the page hears of them. */
const TAKEN: Record<string, string> = { ...fixedCombos, 'ctrl+q': 'quit', 'ctrl+r': 'reload' }

interface ShortcutRow {
  id: string
  action: string
  /** The keys as they are at first; a bindable command shows the person's own. */
  keys: string
}

export const shortcutReference: ShortcutRow[] = [
  { id: 'toggle-palette', action: 'Open command palette', keys: 'Ctrl/Cmd+K' },
  { id: 'open-shortcuts', action: 'Keyboard shortcuts help', keys: 'Ctrl/Cmd+/' },
  { id: 'new-chat', action: 'New chat', keys: 'Ctrl/Cmd+Shift+O' },
  { id: 'toggle-agents', action: 'Toggle Agents panel', keys: 'Ctrl/Cmd+Shift+A' },
  { id: 'toggle-browser', action: 'Toggle Browser panel', keys: 'Ctrl/Cmd+Shift+B' },
  { id: 'open-settings', action: 'Open Settings', keys: 'Ctrl/Cmd+Shift+S' },
  { id: 'toggle-tools', action: 'Toggle tools on/off', keys: 'Ctrl/Cmd+Shift+T' },
  { id: 'stop', action: 'Stop generating', keys: 'Ctrl/Cmd+Shift+X' },
  { id: 'regenerate', action: 'Regenerate reply', keys: 'Ctrl/Cmd+Shift+R' },
  { id: 'export-chat', action: 'Export chat', keys: 'Ctrl/Cmd+Shift+E' },
  { id: 'toggle-media', action: 'Toggle Media settings', keys: 'Ctrl/Cmd+Shift+M' },
  { id: 'dictate', action: 'Dictate', keys: 'Ctrl/Cmd+Shift+D' },
  { id: 'send', action: 'Send message (in composer)', keys: 'Enter' },
  { id: 'newline', action: 'New line (in composer)', keys: 'Shift+Enter' },
  { id: 'close', action: 'Close palette / dialog (top layer only)', keys: 'Esc' },
  { id: 'nav', action: 'Move in palette', keys: 'Up / Down Arrow' },
  { id: 'run', action: 'Run selected command', keys: 'Enter' },
]

/** Said wherever the shortcuts are listed. */
export const SHORTCUTS_WHILE_TYPING =
  'Shortcuts with Ctrl/Cmd+Shift or Alt also work while you type, and so do Ctrl/Cmd+K, Ctrl/Cmd+/ and Esc.'

export const bindableCommandIds: ReadonlySet<string> = new Set(Object.keys(defaultKeyBindings))

const MODIFIERS = ['ctrl', 'alt', 'shift', 'meta']
const ALIASES: Record<string, string> = {
  control: 'ctrl',
  command: 'ctrl',
  cmd: 'ctrl',
  option: 'alt',
  opt: 'alt',
  esc: 'escape',
  del: 'delete',
}

/** Keys beside the single characters. */
const bindingKeyNames = [
  ...['enter', 'tab', 'escape', 'esc', 'space', 'backspace', 'delete', 'del', 'home', 'end', 'pageup'],
  ...['pagedown', 'insert', 'up', 'down', 'left', 'right', 'slash', 'question', 'comma', 'period', 'minus'],
  ...['equals', 'bracketleft', 'bracketright', 'backslash', 'semicolon', 'quote', 'backquote', 'tilde'],
  ...Array.from({ length: 12 }, (_, index) => `f${index + 1}`),
]

const partsOf = (combo: string) =>
  combo
    .trim()
    .toLowerCase()
    .split('+')
    .map((part) => part.trim())

/** Writes each combination in one way; empty for what is none. */
export function normalizeCombo(combo: unknown): string {
  if (typeof combo !== 'string') return ''
  const parts = new Set(
    partsOf(combo)
      .filter(Boolean)
      .map((part) => ALIASES[part] ?? part),
  )
  const keys = [...parts].filter((part) => !MODIFIERS.includes(part))
  if (keys.length !== 1) return ''
  return [...MODIFIERS.filter((modifier) => parts.has(modifier)), keys[0]].join('+')
}

/** Copying, pasting and taking back belong to every program. */
const EDITING = ['ctrl+c', 'ctrl+v', 'ctrl+x', 'ctrl+a', 'ctrl+z']

/** What is wrong with a combination for all programs; the desktop has more names for its keys. */
export function shortcutFault(text: string): string | undefined {
  const combo = text.replace(/command-?or-?control/i, 'ctrl').replace(/super|win/i, 'meta')
  if (validateCombo(combo).ok) return
  return EDITING.includes(normalizeCombo(combo))
    ? `${text.trim()} belongs to copying and pasting in every program.`
    : `"${text.trim()}" is no combination of keys. Write it like Ctrl+Alt+K.`
}

type ComboCheck = { ok: true; error: null; normalized: string } | { ok: false; error: string }

export function validateCombo(combo: unknown): ComboCheck {
  if (typeof combo !== 'string' || !combo.trim()) return { ok: false, error: 'binding is empty' }
  const reason = faultOf(partsOf(combo))
  return reason
    ? { ok: false, error: `invalid combo "${combo}": ${reason}` }
    : { ok: true, error: null, normalized: normalizeCombo(combo) }
}

function faultOf(parts: string[]): string | undefined {
  if (parts.includes('')) return 'empty part'
  if (parts.length < 2) return 'needs a modifier (ctrl, alt or shift) plus a key'
  if (parts.length > 4) return 'too many parts'
  const modifiers = new Set<string>()
  let key: string | undefined
  for (const part of parts) {
    const name = ALIASES[part] ?? part
    if (!MODIFIERS.includes(name)) {
      if (key) return 'more than one key'
      key = part
    } else if (modifiers.has(name)) return `duplicate modifier "${part}"`
    else modifiers.add(name)
  }
  if (!modifiers.size) return 'needs a modifier'
  if (!key) return 'missing key'
  if ([...key].length > 1 && !bindingKeyNames.includes(key)) return `unknown key "${key}"`
  if (EDITING.includes([...modifiers, key].join('+')))
    return 'it copies, pastes or takes back in every program'
}

/** Checks the bindings as a whole: no two commands may share a combination, nor one take a fixed one. */
export function validateBindings(bindings: unknown): { ok: boolean; errors: string[] } {
  if (!isRecord(bindings)) {
    return { ok: false, errors: ['bindings must be an object of command id to combo'] }
  }
  const errors: string[] = []
  const users = new Map<string, string>()
  for (const [id, combo] of Object.entries(bindings)) {
    const check = validateCombo(combo)
    const user = check.ok && (users.get(check.normalized) ?? TAKEN[check.normalized])
    if (!check.ok) errors.push(`${id}: ${check.error}`)
    else if (user && user !== id) errors.push(`${id}: duplicate combo "${combo}" already used by "${user}"`)
    else users.set(check.normalized, id)
  }
  return { ok: !errors.length, errors }
}

/** What these keys do already, in words: another command, or one whose keys are fixed. */
export function takenBy(bindings: Record<string, string>, id: string, combo: string): string | undefined {
  const wanted = normalizeCombo(combo)
  const user =
    Object.keys(bindings).find((other) => other !== id && normalizeCombo(bindings[other]) === wanted) ??
    TAKEN[wanted]
  return user && user !== id ? (shortcutReference.find((row) => row.id === user)?.action ?? user) : undefined
}

/** The combination of a command: the person's own, else the usual one. */
export const bindingFor = (bindings: Record<string, string> | undefined, id: string): string =>
  bindings?.[id] || defaultKeyBindings[id] || ''
