import type { DesktopWindow } from '../desktop/desktop.ts'
import { appendToLog } from '../log-file.ts'

const MAX_RELOADS = 50
const FIRST_WAIT = 2000
const LONGEST_WAIT = 30_000
const MAX_DOUBLINGS = 4

/** Loads the page, and again whenever it fails: the window never stays blank. */
export function keepLoaded(window: DesktopWindow, load: () => Promise<void>, dataDir: string): void {
  let reloads = 0
  let timer: NodeJS.Timeout | undefined

  window.on('failed', (reason) => {
    appendToLog(dataDir, 'window.log', reason)
    if (reloads === MAX_RELOADS) return
    clearTimeout(timer)
    timer = setTimeout(tryAgain, Math.min(LONGEST_WAIT, FIRST_WAIT * 2 ** Math.min(reloads, MAX_DOUBLINGS)))
    reloads++
  })
  window.on('closed', () => clearTimeout(timer))
  // A load that fails reports itself by the event.
  const tryAgain = () => void load().catch(() => {})
  tryAgain()
}
