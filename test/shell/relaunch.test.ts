import { expect, test } from 'vitest'
import { isIdleAndAway } from '../../shell/relaunch.ts'
import type { Shell } from '../../shell/shell.ts'

const app = (more = {}) => ({
  chats: { active: new Map() },
  agents: { running: 0, queue: new Set() },
  compare: { runs: { live: new Map([['ended', {}]]) } },
  store: { privateChats: new Map() },
  ...more,
})
const queued = { agents: { running: 0, queue: new Set(['a']) } }
const privateChat = (updatedAt: number) => ({
  store: { privateChats: new Map([['a', { messages: [{}], updatedAt }]]) },
})

test.each<[string, object, boolean]>([
  ['an organisation at rest', { webTenants: new Map([['acme', app()]]) }, true],
  ['a queued agent', queued, false],
  ['one of an organisation', { webTenants: new Map([['acme', app(queued)]]) }, false],
  ['a video on its way', { mediaJobs: { active: () => true } }, false],
  ['a private chat of long ago', privateChat(0), true],
  ['one of just now, after a pause by hand', { ...privateChat(Date.now()), restarting: true }, true],
])('whether a restart may come, with nobody at the window: %s', async (_, work, may) => {
  expect(await isIdleAndAway({ bridge: {}, core: app(work) } as unknown as Shell)).toBe(may)
})

test('a page left open in a browser keeps no host without a display from its update', async () => {
  const desktop = { idleSeconds: async () => undefined }
  const mayRestart = (usedAt: number) =>
    isIdleAndAway({
      bridge: { isWindowActive: () => true },
      desktop,
      core: app({ usedAt }),
    } as unknown as Shell)
  expect(await mayRestart(Date.now())).toBe(false)
  expect(await mayRestart(Date.now() - 130_000)).toBe(true)
})
