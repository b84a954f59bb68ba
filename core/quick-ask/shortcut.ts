import { QUICKASK_FALLBACKS } from '../../common/quick-ask.ts'
import { NO_KEYS_ON_MAC } from '../system/mac-permission.ts'
import { IS_MAC } from '../system/platform.ts'
import type { QuickAskManager } from './quick-ask-manager.ts'

const NO_SHORTCUTS = 'Quick Ask shortcut is not available on this system. Use the in-app shortcut instead.'

/** Brings the desktop in line with the settings. False when no combination can be had; `conflict` says why. */
export async function applyShortcut(manager: QuickAskManager): Promise<boolean> {
  const { enabled, shortcut: wanted } = manager.settings()
  const { registerFn, registered } = manager
  if (!enabled) return hold(manager, null)
  if (!registerFn) return refuse(manager, wanted, NO_SHORTCUTS)

  for (const candidate of new Set([wanted, ...QUICKASK_FALLBACKS])) {
    if (registered && keysOf(candidate) === keysOf(registered)) return hold(manager, registered)
    if (await registerFn(candidate).catch(() => false)) return hold(manager, candidate)
  }
  // There every key can be had, or none at all.
  if (IS_MAC && !registered) return refuse(manager, wanted, `${NO_KEYS_ON_MAC}.`)
  const kept = registered ?? wanted
  const advice = 'Try Ctrl+Alt+Space or Option+Space.'
  return refuse(manager, wanted, `${wanted} is already in use. Quick Ask kept ${kept}. ${advice}`)
}

const keysOf = (combination: string) => combination.toLowerCase().split('+').sort().join()

/** The combination before it is free for other programs again. */
function hold(manager: QuickAskManager, combination: string | null): true {
  const before = manager.registered
  if (before && before !== combination) manager.unregisterFn?.(before)
  manager.registered = combination
  manager.conflict = null
  return true
}

function refuse(manager: QuickAskManager, requested: string, message: string): false {
  manager.conflict = { requested, reason: 'unavailable', message }
  return false
}
