import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { resolvePath } from '../../../core/pc/paths.ts'
import { IS_WIN } from '../../../core/system/platform.ts'

afterEach(() => vi.unstubAllEnvs())

test('a path of a model means what a person at a terminal would mean', () => {
  vi.stubEnv('PLACE', homedir())
  vi.stubEnv('NOPE', undefined)
  const cases: Record<string, string> = {
    '': homedir(),
    '~': homedir(),
    '~/a/../notes.txt': join(homedir(), 'notes.txt'),
    '~ann/x': resolve('~ann/x'),
    '%PLACE%/x/': join(homedir(), 'x'),
    '%NOPE%/x': resolve('%NOPE%/x'),
    'a/toString': resolve('a/toString'),
    ...(!IS_WIN && {
      '$PLACE/x': join(homedir(), 'x'),
      '$' + '{PLACE}/x': join(homedir(), 'x'),
      '$NOPE/$toString': resolve('$NOPE/$toString'),
    }),
  }
  for (const [text, path] of Object.entries(cases)) expect([text, resolvePath(text)]).toEqual([text, path])
  expect(resolvePath(undefined)).toBe(homedir())
})
