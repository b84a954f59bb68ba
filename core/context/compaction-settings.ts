import type { App } from '../../common/app.ts'
import { clamp } from '../../common/numbers.ts'
import type { Settings } from '../../common/settings.ts'
import { DEFAULT_SETTINGS } from '../store/default-settings.ts'

/** Within what makes sense: a person may type any number, and leave one out. */
export function getCompactionSettings({ store }: App): Settings['compaction'] {
  const given = { ...DEFAULT_SETTINGS.compaction, ...store.settings.compaction }
  return {
    auto: given.auto,
    threshold: clamp(given.threshold, 0.1, 0.95),
    keepTurns: clamp(Math.floor(given.keepTurns), 2, 100),
    spillThreshold: clamp(Math.floor(given.spillThreshold), 500, 100_000),
  }
}
