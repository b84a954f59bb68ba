import { defineConfig } from 'vitest/config'
import { PATIENCE } from './test/patience.ts'

export default defineConfig({
  test: {
    include: ['test/**/*.test.{ts,tsx}'],
    pool: 'forks',
    globalSetup: ['test/shared.ts'],
    setupFiles: ['test/waits.ts'],
    // A real window on a busy machine stumbles now and then; the report names what needed a second try.
    retry: 1,
    testTimeout: 5 * PATIENCE,
    hookTimeout: 5 * PATIENCE,
    expect: { poll: { timeout: PATIENCE } },
  },
})
