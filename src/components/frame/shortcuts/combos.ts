import { isRecord } from '../../../../common/records.ts'
import { defaultKeyBindings } from '../../../constants.ts'

/**
 * Key combinations as the settings hold them: "ctrl+shift+o". `ctrl` is the key that commands go with: Cmd on
 * an Apple device, Ctrl elsewhere.
 */
const MODIFIERS = ['ctrl', 'alt', 'shift', 'meta']
const ALIASES: Record<string, string> = {
  control: 'ctrl',
  command: 'ctrl',
  cmd: 'ctrl',
  option: 'alt',
  opt: 'alt',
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

/** One way to write each combination; empty for what is none. */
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
}

/** Checks the bindings as a whole: no two commands may share a combination. */
export function validateBindings(bindings: unknown): { ok: boolean; errors: string[] } {
  if (!isRecord(bindings)) {
    return { ok: false, errors: ['bindings must be an object of command id to combo'] }
  }
  const errors: string[] = []
  const users = new Map<string, string>()
  for (const [id, combo] of Object.entries(bindings)) {
    const check = validateCombo(combo)
    const user = check.ok && users.get(check.normalized)
    if (!check.ok) errors.push(`${id}: ${check.error}`)
    else if (user) errors.push(`${id}: duplicate combo "${combo}" already used by "${user}"`)
    else users.set(check.normalized, id)
  }
  return { ok: !errors.length, errors }
}

/** The combination of a command: the person's own, else the usual one. */
export const bindingFor = (bindings: Record<string, string> | undefined, id: string): string =>
  bindings?.[id] || defaultKeyBindings[id] || ''

const LABELS: Record<string, string> = {
  ctrl: 'Ctrl',
  alt: 'Alt',
  shift: 'Shift',
  meta: 'Meta',
  slash: '/',
  enter: 'Enter',
  escape: 'Esc',
  esc: 'Esc',
  space: 'Space',
}
const APPLE_LABELS: Record<string, string> = { ...LABELS, ctrl: 'Cmd', alt: 'Option', meta: 'Cmd' }

/** The combination as it is shown: "Ctrl+Shift+O". */
export function comboLabel(combo: string, { mac = isAppleDevice() } = {}): string {
  const labels = mac ? APPLE_LABELS : LABELS
  return normalizeCombo(combo)
    .split('+')
    .map((part) => labels[part] ?? part.toUpperCase())
    .join('+')
}

export const isAppleDevice = () =>
  /Mac|iPhone|iPad/.test(globalThis.navigator?.platform || globalThis.navigator?.userAgent || '')
