import { defineConfig } from 'vitest/config'
import { LongestFirst } from './test/order.ts'
import { PATIENCE } from './test/patience.ts'

export default defineConfig({
  test: {
    include: ['test/**/*.test.{ts,tsx}'],
    pool: 'forks',
    // By itself it leaves a core free; but tests spend much of their time waiting.
    maxWorkers: '100%',
    sequence: { sequencer: LongestFirst },
    globalSetup: ['test/shared.ts'],
    setupFiles: ['test/setup.ts'],
    testTimeout: 5 * PATIENCE,
    hookTimeout: 5 * PATIENCE,
    expect: { poll: { timeout: PATIENCE } },
  },
})
