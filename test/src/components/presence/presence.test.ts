import { expect, test, vi } from 'vitest'
import type { MessagePart } from '../../../../common/chats/messages.ts'
import {
  assistantStatus,
  formatElapsedWords,
  type PresenceFacts,
} from '../../../../src/components/presence/presence.ts'
import { holdAnswers, reaches, startAgent } from '../../../core/agents/crew.ts'
import { start } from '../../../start.ts'
import { obstacles } from '../../inspect.ts'
import { clickAnswer, gone, named, openWindow, press, pressText, say, see } from '../../window.ts'

// These modules read the page's address and storage as they load.
vi.hoisted(() => vi.stubGlobal('localStorage', undefined))
vi.mock('../../../../src/api/launch.ts', () => ({ isSidePage: false }))

const tool = (name: string, more = {}) => ({ type: 'tool', name, status: 'running', ...more }) as MessagePart
const search = tool('web_search', { args: { query: 'tides' } })
const thought: MessagePart = { type: 'reasoning', text: 'Hm' }

test.for<[PresenceFacts, string]>([
  [{}, 'is idle'],
  [{ pendingApprovals: 1, error: true }, 'is paused for your approval'],
  [{ status: 'error', speaking: true }, 'hit an error'],
  [{ speaking: true, listening: true }, 'is speaking'],
  [{ listening: true, busy: true }, 'is listening'],
  [{ parts: [thought, search] }, 'is searching the web for “tides”'],
  [{ parts: [tool('list_logins')] }, 'is checking the vault'],
  [{ parts: [tool('skim_mail', { external: true })] }, 'is using skim mail'],
  [{ parts: [tool('')] }, 'is using a tool'],
  [{ parts: [thought], status: 'streaming' }, 'is thinking'],
  [{ parts: [thought], status: 'done' }, 'is done'],
  [{ parts: [search], status: 'stopped' }, 'is idle'],
  [{ runningAgents: 1500 }, 'is working on your chat'],
])('with %j the assistant %s', ([facts, sentence]) => {
  expect(assistantStatus(facts).label).toBe(`Assistant status: Assistant ${sentence}`)
})

test('elapsed times', () => {
  expect([999, 59_400, 125_000, 3_660_000, 27 * 3_600_000].map(formatElapsedWords)).toEqual([
    'under a second',
    '59 s',
    '2 min 5 s',
    '1 h 1 min',
    '1 d 3 h',
  ])
})

const orb = (sentence: string) => named(`Assistant status: Assistant ${sentence}`)

test('the orb of the top bar tells what goes on, and stops and approves it', async () => {
  await using bench = await start()
  const model = holdAnswers(bench.model)
  const page = await openWindow(bench)
  await page.locator(orb('is idle')).click()
  await pressText(page, 'Stop')
  await see(page, 'Nothing is running to stop')

  const { id } = await startAgent(bench, 'Wait')
  await model.asked('Wait')
  await page.waitForSelector(`.frame-titlebar ${orb('is working on your chat')}`)
  const asked = bench.app.approvals.request({ tool: 'write_note', risk: 'write', args: {} })
  await see(page, 'Approve write_note')
  expect(await obstacles(page)).toEqual([])
  await clickAnswer(page, '.presence-details .primary')
  expect(await asked).toBe('allow')
  await page.locator('.presence-details ::-p-text(Stop)').click()
  await reaches(bench, id, 'stopped')
  await press(page, 'Close assistant status')

  await page.evaluate(() => Object.assign(speechSynthesis, { speak() {} }))
  bench.model.answer = { reasoning: 'Hm.', text: 'Hello.' }
  await say(page, 'Hi')
  await page.waitForSelector(`#messages ${orb('is done')}`)
  await press(page, 'Read reply aloud')
  await page.locator(orb('is speaking')).click()
  await page.locator('.presence-details ::-p-text(Stop)').click()
  await gone(page, orb('is speaking'))

  await bench.put('/api/settings', { presence: { orb: true, reduceMotion: true } })
  await page.waitForSelector('.frame-titlebar .presence-orb.reduced-motion')
  await bench.put('/api/settings', { presence: { orb: false, reduceMotion: true } })
  await gone(page, '.frame-titlebar .presence-orb')
})
