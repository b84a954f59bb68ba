import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { escapeHtml } from '../common/html.ts'
import { IS_MAC, IS_WIN, runProgram } from '../core/system/platform.ts'
import { readText } from '../core/system/read-text.ts'
import { noSandboxArgs } from './desktop/chromium/sandbox.ts'
import { APP_ID, APP_NAME, starter, windowsStarter } from './launch.ts'
import type { Shell } from './shell.ts'

const ARGS = ['--quiet', '--tray']
const WINDOWS_LIST = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run'

/** Brings the system's list of what starts at sign-in in line with the setting. */
export function applyLoginItem({ core, launch, desktop }: Shell): void {
  if (!core || launch.dev) return
  const isOn = core.store.settings.startWithWindows !== false
  // Without windows, nothing on the screen would tell that the program runs.
  if (isOn && !desktop.openWindow) return
  if (IS_WIN) void applyLoginItemWindows(isOn)
  else applyLoginItemPosix(isOn)
}

export function applyLoginItemPosix(isOn: boolean, env = process.env): void {
  const [file, text] = IS_MAC ? launchAgent(env) : autostartEntry(env)
  try {
    if (!isOn) rmSync(file, { force: true })
    else if (readText(file) !== text) {
      mkdirSync(dirname(file), { recursive: true })
      writeFileSync(file, text)
    }
  } catch (error) {
    console.error('start at sign-in', error)
  }
}

/** What was last asked of the registry, and when that is done: every change of any setting comes here. */
let windowsEntry: { isOn?: boolean; written?: Promise<void> } = {}

export function applyLoginItemWindows(isOn: boolean): Promise<void> | undefined {
  const { isOn: wasOn, written } = windowsEntry
  if (isOn !== wasOn)
    windowsEntry = { isOn, written: Promise.resolve(written).then(() => writeRunEntry(isOn)) }
  return windowsEntry.written
}

async function writeRunEntry(isOn: boolean): Promise<void> {
  const command = [...windowsStarter(), ...ARGS].join(' ')
  const order = isOn
    ? ['add', WINDOWS_LIST, '/v', APP_NAME, '/d', command, '/f']
    : ['delete', WINDOWS_LIST, '/v', APP_NAME, '/f']
  const { code, err } = await runProgram('reg', order)
  // There may be nothing to delete.
  if (code !== 0 && isOn) console.error('start with Windows', err)
}

function autostartEntry(env: NodeJS.ProcessEnv): [file: string, text: string] {
  const keepsSandbox = env.BRENNIC_SANDBOX === '1' ? ['env', 'BRENNIC_SANDBOX=1'] : []
  const command = [...keepsSandbox, quoted(starter(env)), ...ARGS, ...noSandboxArgs()]
  const folder = env.XDG_CONFIG_HOME || join(homedir(), '.config')
  const lines = [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${APP_NAME}`,
    `Comment=Start ${APP_NAME} in the tray at sign-in`,
    `Exec=${command.join(' ')}`,
    'Icon=brennic-ai',
    'Terminal=false',
    'X-GNOME-Autostart-enabled=true',
  ]
  return [join(folder, 'autostart', 'brennic-ai.desktop'), `${lines.join('\n')}\n`]
}

/** The file's own rules take one backslash away before those for commands see the text. */
const quoted = (path: string) =>
  `"${path
    .replace(/["\\`$]/g, '\\$&')
    .replace(/\\/g, '\\\\')
    .replace(/%/g, '%%')}"`

function launchAgent(env: NodeJS.ProcessEnv): [file: string, text: string] {
  const path = escapeHtml(starter(env))
  const command = [path, ...ARGS].map((arg) => `    <string>${arg}</string>`)
  const text = `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
  <key>Label</key>
  <string>${APP_ID}</string>
  <key>ProgramArguments</key>
  <array>
${command.join('\n')}
  </array>
  <key>RunAtLoad</key>
  <true/>
  <key>ProcessType</key>
  <string>Interactive</string>
</dict>
</plist>
`
  return [join(homedir(), 'Library', 'LaunchAgents', `${APP_ID}.plist`), text]
}
