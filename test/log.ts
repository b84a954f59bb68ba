import { expect, onTestFinished, vi } from 'vitest'

/**
 * For a test that provokes a failure: the program must report it in its log, and nothing else there. The
 * report stays out of the test's own output.
 */
export function expectReport(words: RegExp): void {
  const log = vi.spyOn(console, 'error').mockReturnValue()
  onTestFinished(() => {
    const lines = log.mock.calls.map((line) => line.map(String).join(' '))
    log.mockRestore()
    expect(lines).not.toEqual([])
    for (const line of lines) expect(line).toMatch(words)
  })
}
