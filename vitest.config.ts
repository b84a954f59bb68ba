import { defineConfig } from 'vitest/config'
import { LongestFirst } from './test/order.ts'
import { PATIENCE } from './test/patience.ts'

// An editor starts the tests under whatever Node it finds.
if (Number.parseInt(process.versions.node, 10) < 26)
  throw new Error(
    `The tests need Node 26 or newer, and this is ${process.version}: run "npm test", or choose it in your editor.`,
  )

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
