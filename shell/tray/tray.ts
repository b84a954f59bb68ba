/** The icon beside the clock: it follows the work, and brings a hidden window back. */
import { traySnapshot } from '../../common/tray.ts'
import { config } from '../../core/config.ts'
import { APP_NAME } from '../launch.ts'
import type { Shell } from '../shell.ts'
import { openWindow } from '../window/main-window.ts'
import { buildTrayMenu } from './menu.ts'

export function createTray(shell: Shell): void {
  // All items of the menu lead to a window.
  if (!shell.desktop.openWindow) return
  shell.tray = shell.desktop.openTray({
    clicked: () => void openWindow(shell),
    shown(isShown) {
      shell.hasTray = isShown
      keepReachable(shell)
    },
  })
  drawTray(shell)
}

export function drawTray(shell: Shell): void {
  const { tray, core, traySnapshot: snapshot } = shell
  tray?.show({
    tooltip: snapshot?.tooltip ?? (core ? APP_NAME : `${APP_NAME} is starting...`),
    title: snapshot?.waiting ? String(snapshot.waiting) : '',
    menu: buildTrayMenu(shell, snapshot ?? traySnapshot()),
  })
}

/**
 * A hidden window without an icon is out of reach, so it goes to the taskbar. Not at once: at sign-in the panel
 * may start after us, and one that crashed comes back.
 */
export function keepReachable(shell: Shell): void {
  clearTimeout(shell.trayPatience)
  if (shell.hasTray) return
  shell.trayPatience = setTimeout(() => {
    if (shell.window?.state.hidden) void shell.window.show({ focus: false, minimized: true })
  }, config.trayPatience).unref()
}
