/** The desktop's services on Windows and macOS, where a helper does them. */
import { join } from 'node:path'
import { type Combination, modifierBits } from '../combinations.ts'
import type { GrabKeys } from '../shortcuts.ts'
import type { SystemServices } from '../system-services.ts'
import { clickItem, type MenuEntry, SEPARATOR, type Taskbar, type Tray, type TrayListeners } from '../tray.ts'
import { Helper, type HelperCommand } from './helper.ts'

export interface HelperOptions {
  appName: string
  appId: string
  /** The folder of the icon files. */
  icons: string
  /** What the taskbar starts, with the arguments that come before an item's own. */
  starter?: string[]
  /** The process that the program's windows belong to. */
  enginePid(): number | undefined
}

const WINDOWS_SCRIPT = [
  "Add-Type -Path (Get-ChildItem -LiteralPath $env:BRENNIC_HELPER -Filter '*.cs').FullName",
  '-IgnoreWarnings -ReferencedAssemblies System.Windows.Forms, System.Drawing;',
  '[Brennic.Helper]::Run()',
].join(' ')

/** The PowerShell that Windows brings compiles C# by itself; the later ones lack the forms' libraries. */
const windowsCommand = (options: HelperOptions): HelperCommand => ({
  program: 'powershell.exe',
  args: [
    '-NoLogo',
    '-NoProfile',
    '-NonInteractive',
    '-Sta',
    '-InputFormat',
    'None',
    '-Command',
    WINDOWS_SCRIPT,
  ],
  env: { ...helperEnv(options), BRENNIC_HELPER: join(import.meta.dirname, 'windows') },
})

const macCommand = (options: HelperOptions): HelperCommand => ({
  program: 'osascript',
  args: ['-l', 'JavaScript', join(import.meta.dirname, 'macos.js')],
  env: helperEnv(options),
})

const helperEnv = ({ appName, appId, icons }: HelperOptions) => ({
  BRENNIC_NAME: appName,
  BRENNIC_ID: appId,
  BRENNIC_ICONS: icons,
})

const WINDOWS_BITS = { alt: 1, control: 2, shift: 4, super: 8 }
const MAC_BITS = { shift: 1 << 17, control: 1 << 18, alt: 1 << 19, super: 1 << 20 }

const windowsKeys = (keys: Combination) => [modifierBits(keys, WINDOWS_BITS), keys.key.vk]
/** The codes of macOS name places on the keyboard, and letters move with the layout: they go by what they type. */
const macKeys = (keys: Combination) => {
  const { keysym, mac } = keys.key
  return [modifierBits(keys, MAC_BITS), /^[a-z]$/.test(keysym) ? keysym : mac]
}

export function helperServices(
  platform: string,
  options: HelperOptions,
  events: SystemEvents,
): SystemServices {
  const isWindows = platform === 'win32'
  const helper = new Helper((isWindows ? windowsCommand : macCommand)(options))
  helper.on('wake', () => events.emit('wake'))
  helper.on('sessionEnd', () => events.emit('sessionEnd'))
  return {
    grabKeys: helperKeys(helper, isWindows ? windowsKeys : macKeys),
    openTray: (listeners) => helperTray(helper, listeners),
    notify: helperNotices(helper, isWindows),
    taskbar: isWindows ? helperTaskbar(helper, options) : undefined,
    async pointer() {
      const [x, y] = (await helper.ask('pointer')).map(Number)
      return y === undefined ? undefined : { x, y }
    },
    async idleSeconds() {
      const [seconds] = await helper.ask('idle')
      return seconds ? Number(seconds) : undefined
    },
    end: () => helper.end(),
  }
}

interface SystemEvents {
  emit(name: 'wake' | 'sessionEnd'): unknown
}

function helperKeys(helper: Helper, wordsOf: (keys: Combination) => (string | number)[]): GrabKeys {
  let last = 0
  return async (combination, pressed) => {
    const id = String(++last)
    const [isBound] = await helper.ask('bind', id, ...wordsOf(combination))
    if (isBound !== 'true') return
    const hear = (which: string) => which === id && pressed()
    helper.on('pressed', hear)
    return () => {
      helper.off('pressed', hear)
      helper.order('release', id)
    }
  }
}

function helperTray(helper: Helper, { clicked, shown }: TrayListeners): Tray {
  let entries: MenuEntry[] = []
  helper.on('shown', () => shown(true))
  helper.on('gone', () => shown(false))
  helper.on('clicked', clicked)
  helper.on('menu', (id) => clickItem(entries, id))
  const wordsOf = (entry: MenuEntry) =>
    entry === SEPARATOR ? ['', '', false] : [entry.id, entry.label, !!entry.click]
  return {
    show({ tooltip, title, menu }) {
      entries = menu
      helper.order('tray', tooltip, title, ...menu.flatMap(wordsOf))
    },
  }
}

/** Windows shows a notice at the tray icon only, and one at a time: a click means the newest. */
function helperNotices(helper: Helper, needsIcon: boolean): SystemServices['notify'] {
  let canShow = !needsIcon
  let newest = () => {}
  helper.on('shown', () => (canShow = true))
  helper.on('gone', () => (canShow = false))
  helper.on('notice', () => newest())
  return (title, body, clicked) => {
    if (!canShow) return false
    newest = clicked
    helper.order('notify', title, body)
    return true
  }
}

function helperTaskbar(helper: Helper, { starter = [], enginePid }: HelperOptions): Taskbar {
  const [program, ...first] = starter
  const start = first.join(' ')
  return {
    setJumpList(items) {
      const words = items.flatMap(({ category = '', label, argument }) => [
        category,
        label,
        `${start} ${argument}`,
      ])
      helper.order('jumpList', program, ...words)
    },
    setState({ progress, flash }) {
      helper.order('adopt', enginePid() ?? 0, `"${program}" ${start}`)
      helper.order('taskbar', progress, flash)
    },
  }
}
