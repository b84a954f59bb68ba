import { expect, test } from 'vitest'
import { allowOnMac } from '../../../core/system/mac-permission.ts'

test.each([
  ['from the Terminal', { TERM: 'xterm', TERM_PROGRAM: 'Apple_Terminal' }, 'Allow Terminal under'],
  ['from another terminal', { TERM: 'xterm', TERM_PROGRAM: 'constructor' }, 'Allow your terminal under'],
  ['at sign-in', {}, 'Allow node under'],
])('a permission of macOS goes by the name that stands in its list: started %s', (_how, env, words) => {
  expect(allowOnMac('Accessibility', env)).toContain(words)
})
