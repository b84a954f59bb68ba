import type { BrowserBounds } from '../../common/browser.ts'

/** What a clicked notice or a tray item wants to be shown. */
export interface OpenTarget {
  chatId?: string
  agentId?: string
  approvalId?: string
  kind?: string
}

/** Takes the listener off again. */
type Unsubscribe = () => void

/**
 * The desktop program's side of the page. It exists in the main window and in the Quick Ask window, never
 * in an ordinary browser: test for it, and for the member that you need.
 */
interface BrennicShell {
  isDesktop: true
  platform: 'win32' | 'linux' | 'darwin'
  locale: string
  /** Colours of the window's own buttons and their symbols. */
  setTitleBar(color: string, symbolColor: string): void
  /** Where the shown tab's own window is to lie. Absent where it cannot, and the panel shows pictures. */
  setBrowserBounds(bounds: BrowserBounds | null): void
  /** Gives the keyboard to that tab, or takes it back. */
  setBrowserKeyboard(toPage: boolean): void
  /** The person has clicked into that tab, or pressed a key there that means the address bar. */
  onBrowserKeyboard(callback: (where: 'page' | 'address') => void): Unsubscribe
  onOpen(callback: (target: OpenTarget) => void): Unsubscribe
  quickAskClose(): void
  quickAskToggle(): void
  quickAskAsk(payload: Record<string, unknown>): Promise<{ chatId: string; ok: boolean }>
  quickAskCapture(): Promise<{ screenshotId?: string; file?: unknown }>
  quickAskOpenChat(chatId: string): Promise<{ ok: boolean }>
  quickAskState(): Promise<Record<string, unknown> | null>
  onQuickAskOpenChat(callback: (chatId: string) => void): Unsubscribe
  /** False when the clipboard refused. */
  copyText(text: string): Promise<boolean>
  onOpenChat(callback: (chatId: string) => void): Unsubscribe
  onNewChat(callback: () => void): Unsubscribe
  onShowBrowser(callback: () => void): Unsubscribe
  onShowAgents(callback: () => void): Unsubscribe
  onStopCurrent(callback: () => void): Unsubscribe
}

/** The desktop program around this page, if there is one. */
export const shell = () => (globalThis as { brennicShell?: Partial<BrennicShell> }).brennicShell
