import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { promisify } from 'node:util'

const SWITCH = '--password-store='
/** Desktops whose keyring is the Secret Service itself; others have a wallet that the engine finds. */
const KEYRING_DESKTOPS = /GNOME|Unity|Pantheon|XFCE|Cinnamon|MATE|Budgie|Deepin|COSMIC/i

const SERVICE = 'org.freedesktop.secrets'
const COLLECTION = '/org/freedesktop/secrets/aliases/default'
const OWNER = 'org.freedesktop.Secret.Collection'
const PATIENCE = 5000
/** Programs that can ask for the property `Locked`, which needs no key and shows no prompt. */
const QUESTIONS: [program: string, args: string[]][] = [
  ['busctl', ['--user', '--timeout=3', 'get-property', SERVICE, COLLECTION, OWNER, 'Locked']],
  [
    'gdbus',
    [
      ...['call', '--session', '--timeout', '3', '--dest', SERVICE, '--object-path', COLLECTION],
      ...['--method', 'org.freedesktop.DBus.Properties.Get', OWNER, 'Locked'],
    ],
  ],
]

type KeyringState = 'unlocked' | 'locked' | 'none'

/** Starts by a timer or a system service lack what a desktop session would have given them. */
export function findSession(env = process.env): void {
  const folder = `/run/user/${process.getuid?.()}`
  if (!env.DBUS_SESSION_BUS_ADDRESS && existsSync(`${folder}/bus`)) {
    env.DBUS_SESSION_BUS_ADDRESS = `unix:path=${folder}/bus`
  }
  if (!env.XDG_RUNTIME_DIR && existsSync(folder)) env.XDG_RUNTIME_DIR = folder
}

/**
 * Where the web engine and the program keep their keys; none leaves the choice to the engine. On a computer
 * that signs in by itself the keyring stays locked, and whoever touches it waits for a password that nobody
 * types.
 */
export async function passwordStore(args: string[], env = process.env): Promise<string | undefined> {
  const given = args.findLast((arg) => arg.startsWith(SWITCH))?.slice(SWITCH.length)
  if (given || env.BRENNIC_PASSWORD_STORE) return given || env.BRENNIC_PASSWORD_STORE
  if ((await keyringState(env)) !== 'unlocked') return 'basic'
  const desktop = env.XDG_CURRENT_DESKTOP
  return !desktop || KEYRING_DESKTOPS.test(desktop) ? 'gnome-libsecret' : undefined
}

/** Asks whether the keyring is locked, without touching it. */
export async function keyringState(env = process.env): Promise<KeyringState> {
  if (!env.DBUS_SESSION_BUS_ADDRESS) return 'none'
  for (const [program, args] of QUESTIONS) {
    try {
      const { stdout: answer } = await promisify(execFile)(program, args, { env, timeout: PATIENCE })
      if (answer.includes('true')) return 'locked'
      if (answer.includes('false')) return 'unlocked'
    } catch {}
  }
  return 'none'
}
