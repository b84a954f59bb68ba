import { defineConfig } from 'vitest/config'
import { PATIENCE } from './test/patience.ts'

export default defineConfig({
  test: {
    include: ['test/**/*.test.{ts,tsx}'],
    pool: 'forks',
    globalSetup: ['test/shared.ts'],
    setupFiles: ['test/setup.ts'],
    testTimeout: 5 * PATIENCE,
    hookTimeout: 5 * PATIENCE,
    expect: { poll: { timeout: PATIENCE } },
  },
})
