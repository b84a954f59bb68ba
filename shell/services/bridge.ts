import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { errorText } from '../../common/errors.ts'
import type { Bridge, Notice } from '../../core/bridge.ts'
import { DaduvBrowser } from '../browser/browser.ts'
import { APP_NAME } from '../launch.ts'
import { quit } from '../quit.ts'
import type { Shell } from '../shell.ts'
import { openFromTray } from '../tray/actions.ts'
import { updateTray } from '../tray/taskbar.ts'
import { withoutWindows } from '../window/aside.ts'
import { isWindowActive } from '../window/main-window.ts'
import { printPdf, renderPage } from './pages.ts'
import { captureScreen } from './screens.ts'

/** The desktop's services as the core is lent them. */
export function createBridge(shell: Shell): Bridge {
  const { desktop } = shell
  shell.browser = desktop.webViews && new DaduvBrowser(shell, desktop.webViews)
  return {
    browser: shell.browser,
    ...(desktop.openHiddenPage && {
      renderPage: (url, options) => renderPage(desktop, url, options),
      printPdf: (html, options) => printPdf(desktop, html, options),
    }),
    hasScreen: desktop.hasScreen,
    captureScreen: () => captureScreen(desktop),
    // Elsewhere only the display is known that the window is on.
    ...(desktop.hidesWindows && { displays: () => desktop.displays() }),
    withoutWindows: (work, usesPointer) => withoutWindows(shell, work, usesPointer),
    clipboardRead: () => desktop.readClipboard(),
    clipboardWrite: (text) => desktop.writeClipboard(String(text)),
    clipboardKeep: desktop.keepClipboard,
    idleSeconds: () => desktop.idleSeconds(),
    pointer: () => desktop.pointer(),
    keepKeyboard: desktop.keepKeyboard,
    openExternal: (url) => openExternal(shell, url),
    openPath: (path) => openPath(shell, resolve(path)).then(() => '', errorText),
    quit: () => void quit(shell),
    isOnline: () => desktop.isOnline(),
    isWindowActive: () => isWindowActive(shell) || isOpenInBrowser(shell),
    hasKeyboard: () => [shell, shell.quickAsk, shell.inline].some((owner) => owner?.window?.state.focused),
    notify: (notice, body) => notify(shell, notice, body),
    updateTray: (snapshot) => updateTray(shell, snapshot),
    crypt: null,
  }
}

/** Where the program has no windows, a browser's page stands for one: it needs no toast after every answer. */
const isOpenInBrowser = ({ desktop, core }: Shell) => !desktop.openWindow && !!core?.events.clients.size

/** Some systems say that they have opened what is not there. */
async function openPath({ desktop }: Shell, path: string): Promise<void> {
  if (!existsSync(path)) throw new Error(`There is no file or folder ${path}.`)
  await desktop.open(path)
}

/** Other programs never get the launch token: whoever holds it holds this PC. */
async function openExternal({ desktop, core }: Shell, address: string): Promise<void> {
  if (core && address.includes(core.token)) throw new Error('That page is only shown inside the program.')
  const url = URL.parse(address)
  if (!url) throw new Error(`Not a valid address: ${address}`)
  await desktop.open(url.href)
}

function notify(shell: Shell, notice?: Notice | string, text?: string): boolean {
  if (notice === undefined && text === undefined) return false
  const { title, body, data, stays }: Notice = typeof notice === 'object' ? (notice ?? {}) : { title: notice }
  try {
    return shell.desktop.notify(
      title || APP_NAME,
      body ?? text ?? '',
      () => void openFromTray(shell, data ?? {}),
      stays,
    )
  } catch {
    return false
  }
}
