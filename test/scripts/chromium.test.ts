import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { findChromium } from '../../scripts/chromium.mjs'
import { profilesOf } from '../../shell/desktop/start.ts'
import { freshFolder } from '../start.ts'

test("Ubuntu's script that calls its store is no engine; one from the store keeps its profiles where it may", async () => {
  const root = await freshFolder()
  const program = (path: string, text: string) => {
    const file = join(root, path)
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, text)
    chmodSync(file, 0o755)
    return file
  }
  const caller = program('bin/chromium-browser', '#!/bin/sh\nexec /snap/bin/chromium "$@"\n')
  const chrome = program('opt/google-chrome', '#!/bin/sh\n')
  const ofStore = program('snap/bin/chromium', '')

  onTestFinished(() => void vi.unstubAllEnvs())
  vi.stubEnv('HOME', '/home/anna')
  vi.stubEnv('PATH', ['bin', 'opt'].map((folder) => join(root, folder)).join(':'))
  expect(findChromium(caller)).toBe(chrome)
  vi.stubEnv('PATH', ['bin', 'snap/bin'].map((folder) => join(root, folder)).join(':'))
  expect(findChromium('')).toBe(ofStore)

  expect(profilesOf(chrome, '/home/anna/.config/brennic-ai/engine')).toBe(
    '/home/anna/.config/brennic-ai/engine',
  )
  const [one, other] = ['one', 'other'].map((name) =>
    profilesOf(ofStore, `/home/anna/.config/${name}/engine`),
  )
  expect(one).toMatch(/^\/home\/anna\/snap\/chromium\/common\/brennic-ai\/\w+\/engine$/)
  expect(other).not.toBe(one)
})
