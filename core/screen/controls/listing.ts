/** Asks the system's accessibility service for the controls of a window, through a short-lived program. */
import { join } from 'node:path'
import { safeJson } from '../../../common/json.ts'
import { POWERSHELL_START } from '../../pc/shell.ts'
import { childEnv, IS_MAC, IS_WIN, runProgram, type ShellOptions } from '../../system/platform.ts'
import type { ScreenEntry } from '../displays.ts'
import { accessibilityAdvice, OSASCRIPT } from '../mac-scripts.ts'
import { type Listing, placed, readControls } from './elements.ts'
import { enumerateLinuxElements } from './linux.ts'

const PATIENCE = 10_000

/**
 * Of the first window whose title holds `window`; without one, of the window in front. It never fails: a model
 * that gets no controls goes on with pixels.
 */
export async function enumerateDesktopElements(
  window: string,
  screens: ScreenEntry[],
  signal: AbortSignal,
): Promise<Listing> {
  const options = { timeoutMs: PATIENCE, signal, env: childEnv({ BRENNIC_WINDOW: window }) }
  if (IS_MAC) return enumerateMacElements(options)
  const listing = await (IS_WIN ? enumerateWindowsElements(options) : enumerateLinuxElements(window, options))
  // Windows and Linux count in screen pixels, and capture all displays at one scale.
  return { ...listing, controls: placed(listing.controls, 1 / (screens[0]?.display.scaleFactor ?? 1)) }
}

async function enumerateWindowsElements(options: ShellOptions): Promise<Listing> {
  const script = join(import.meta.dirname, 'list-windows.ps1')
  const { code, out } = await runProgram('powershell.exe', [...POWERSHELL_START, '-File', script], options)
  return { controls: code === 0 ? readControls(safeJson(out, [])) : [] }
}

async function enumerateMacElements(options: ShellOptions): Promise<Listing> {
  const script = join(import.meta.dirname, 'list-mac.js')
  const { code, out, err } = await runProgram(OSASCRIPT, ['-l', 'JavaScript', script], options)
  return { controls: code === 0 ? readControls(safeJson(out, [])) : [], advice: accessibilityAdvice(err) }
}
