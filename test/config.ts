import { onTestFinished } from 'vitest'
import { config } from '../core/config.ts'

/** Changes waits or addresses until the test ends. */
export function configure(changes: Partial<typeof config>): void {
  const before = Object.fromEntries(
    Object.keys(changes).map((key) => [key, config[key as keyof typeof config]]),
  )
  Object.assign(config, changes)
  onTestFinished(() => void Object.assign(config, before))
}
