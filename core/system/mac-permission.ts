import { release } from 'node:os'

/** What the terminals call themselves, and under which name macOS lists them. */
const TERMINALS = new Map([
  ['Apple_Terminal', 'Terminal'],
  ['iTerm.app', 'iTerm'],
])

/** Darwin 24 is macOS 15. */
const isLater = Number.parseInt(release(), 10) >= 24
const PERMISSIONS = {
  Accessibility: 'Accessibility',
  'Screen Recording': isLater ? 'Screen & System Audio Recording' : 'Screen Recording',
}

/**
 * What the person can do where macOS withholds something. It gives permissions to the program that has started this
 * one, and lists them under its name: a terminal, or Node itself after a sign-in.
 */
export function allowOnMac(permission: keyof typeof PERMISSIONS, env = process.env): string {
  const program = TERMINALS.get(env.TERM_PROGRAM ?? '') ?? (env.TERM ? 'your terminal' : 'node')
  return `Allow ${program} under System Settings > Privacy & Security > ${PERMISSIONS[permission]}`
}

/** macOS refuses no single shortcut: it tells of keys that are pressed elsewhere, or it does not. */
export const NO_KEYS_ON_MAC = `macOS does not yet tell of shortcuts. ${allowOnMac('Accessibility')} and start Brennic AI again`
