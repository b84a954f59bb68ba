import type { PageBridge } from '../desktop/desktop.ts'
import type { Shell } from '../shell.ts'

/** What the page of a window finds as `brennicShell`. */
export const pageBridge = (shell: Shell): PageBridge => ({
  values: { isDesktop: true, platform: process.platform },
  calls: {
    copyText: (text: unknown) =>
      shell.desktop.writeClipboard(String(text ?? '')).then(
        () => true,
        () => false,
      ),
  },
  listeners: ['onOpen', 'onOpenChat', 'onNewChat', 'onShowBrowser', 'onShowAgents', 'onStopCurrent'],
})
