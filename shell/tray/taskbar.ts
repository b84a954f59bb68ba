/** The program's button in the taskbar or the dock, and what keeps it and the tray up to date. */
import type { EventName } from '../../common/events.ts'
import type { TraySnapshot } from '../../common/tray.ts'
import { IS_MAC } from '../../core/system/platform.ts'
import type { JumpItem } from '../desktop/tray.ts'
import { APP_NAME } from '../launch.ts'
import type { Shell } from '../shell.ts'
import { isWindowActive } from '../window/main-window.ts'
import { argumentOf, recentChats, TASKS, type Task } from './actions.ts'
import { MAX_RECENT } from './menu.ts'
import { drawTray } from './tray.ts'

/** Milliseconds from a change of the chats until the lists of recent ones follow. */
const REBUILD_AFTER = 5000
const CHAT_CHANGES = new Set<EventName>(['chat.meta', 'chat.deleted', 'chats.bulk'])

/** Once the core and the main window are there. */
export function startTaskbar(shell: Shell): void {
  let rebuild: NodeJS.Timeout | undefined
  const refresh = () => {
    clearTimeout(rebuild)
    rebuild = undefined
    syncTaskbarState(shell)
    refreshJumpList(shell)
    drawTray(shell)
  }
  shell.core!.events.listen((type) => {
    if (type === 'settings') refresh()
    if (CHAT_CHANGES.has(type)) rebuild ??= setTimeout(refresh, REBUILD_AFTER).unref()
  })
  shell.window?.on('changed', () => syncTaskbarState(shell))
  // A page that was loaded anew has forgotten its badge.
  shell.window?.on('loaded', () => {
    shell.taskbarShows = {}
    refresh()
  })
  refresh()
}

export function updateTray(shell: Shell, snapshot: TraySnapshot): void {
  shell.traySnapshot = snapshot
  drawTray(shell)
  syncTaskbarState(shell)
}

/** At a quit: nothing of the program stays in the taskbar. */
export function clearTaskbar(shell: Shell): void {
  syncTaskbarState(shell)
  if (shell.taskbarShows?.jumpList) refreshJumpList(shell)
}

const isEnabled = ({ core, quitting }: Shell) =>
  !quitting && core?.store.settings.windowsTaskbar?.enabled !== false

function isNews(shell: Shell, part: 'jumpList' | 'state', content: unknown): boolean {
  const shows = (shell.taskbarShows ??= {})
  const before = shows[part]
  shows[part] = JSON.stringify(content)
  return shows[part] !== before
}

/** The counts are the core's own: one that was kept here by events would go wrong with the first that is missed. */
function syncTaskbarState(shell: Shell): void {
  const { desktop, window, core, traySnapshot: snapshot } = shell
  if (!window || !core) return
  const isOn = isEnabled(shell)
  const approvals = isOn ? core.approvals.open.size : 0
  if (desktop.taskbar) {
    const state = { progress: isOn && !!snapshot?.working, flash: approvals > 0 && !isWindowActive(shell) }
    if (isNews(shell, 'state', state)) desktop.taskbar.setState(state)
  } else {
    const badge = IS_MAC && isOn ? (snapshot?.badge ?? 0) : approvals
    if (isNews(shell, 'state', badge)) window.setBadge(badge)
  }
}

function refreshJumpList(shell: Shell): void {
  const { taskbar } = shell.desktop
  if (!taskbar) return
  const items = isEnabled(shell) ? buildJumpList(shell) : []
  if (isNews(shell, 'jumpList', items)) taskbar.setJumpList(items)
}

function buildJumpList(shell: Shell): JumpItem[] {
  const itemOf = (task: Task) => ({ label: task.label, argument: argumentOf(task) })
  return [
    ...recentChats(shell, MAX_RECENT).map((chat) => ({ ...itemOf(chat), category: 'Recent chats' })),
    ...[...TASKS, { type: 'quit-app', label: `Quit ${APP_NAME}` } as const].map(itemOf),
  ]
}
