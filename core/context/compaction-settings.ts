import type { App } from '../../common/app.ts'
import { clamp } from '../../common/numbers.ts'
import type { Settings } from '../../common/settings.ts'
import { DEFAULT_SETTINGS } from '../store/default-settings.ts'

type CompactionSettings = Settings['compaction']

/** Smallest and largest value of each number. */
const RANGES = { threshold: [0.1, 0.95], keepTurns: [2, 100], spillThreshold: [500, 100_000] } as const

/** The settings as they stand now, whatever their file holds. */
export function getCompactionSettings(app: App): CompactionSettings {
  const given: Partial<CompactionSettings> = app.store.settings.compaction ?? {}
  const number = (key: keyof typeof RANGES) => {
    const value = Number.isFinite(given[key]) ? given[key]! : DEFAULT_SETTINGS.compaction[key]
    const [min, max] = RANGES[key]
    return clamp(value, min, max)
  }
  return {
    auto: given.auto !== false,
    threshold: number('threshold'),
    keepTurns: Math.floor(number('keepTurns')),
    spillThreshold: Math.floor(number('spillThreshold')),
  }
}
