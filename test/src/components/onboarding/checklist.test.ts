import { expect, test } from 'vitest'
import { numbered, ownDownloads, startSwarm } from '../../../core/agents/crew.ts'
import { playRouter } from '../../../fakes/model-router.ts'
import { start } from '../../../start.ts'
import { draftIn, gone, named, openWindow, press, say, see } from '../../window.ts'

const CHECKLIST = named('Get started checklist')

test('the ticks follow what is there; dismissed, it shrinks to a line that brings it back', async () => {
  await using bench = await start({ signedIn: false, settings: { localServers: [] } })
  bench.app.hermes!.health = async () => false
  const page = await openWindow(bench)
  await see(page, '0/5 done')
  // The first screen does not contradict itself.
  await see(page, 'Crouton Alpha cannot answer')
  await see(page, 'They run on Crouton Alpha (free)')
  expect(await page.$('::-p-text(You can still chat)')).toBeNull()
  await page.locator(`${CHECKLIST} button::-p-text(Send a first chat)`).click()
  expect(await draftIn(page)).toBe('Say hello and tell me what you can do on this PC')
  await page.setOfflineMode(true)
  await page.locator(`${CHECKLIST} button::-p-text(Run 3 agents)`).click()
  await expect.poll(() => draftIn(page)).toMatch(/^Say hello.+ this PC\n\nSpawn three agents/)
  await page.setOfflineMode(false)
  await bench.post('/api/chats')
  await see(page, '1/5 done')

  await press(page, 'Dismiss checklist')
  await gone(page, CHECKLIST)
  await press(page, 'Get started 1/5, Restart tour')
  await page.waitForSelector(CHECKLIST)
  expect(bench.app.store.settings.onboarding).toMatchObject({
    startedAt: expect.any(Number),
    dismissedAt: null,
  })
})

test('with all five done it notes the date and goes, also after a restart of the tour', async () => {
  await ownDownloads()
  await using bench = await start()
  playRouter(bench.model).key = 'test-key'
  bench.model.answer = 'Fine.'
  const page = await openWindow(bench)
  await page.keyboard.type('And then: ')
  await page.locator(`${CHECKLIST} button::-p-text(Run 3 agents)`).click()
  await see(page, 'Fine.')
  expect(await draftIn(page)).toBe('And then: ')
  await startSwarm(bench, numbered(3))
  // One question is no web research, however many requests it took, and a model server of this PC makes no media.
  await see(page, '3/5 done')
  const jobs = bench.app.mediaJobs!
  jobs.update(jobs.add({}).id, { status: 'done' })
  await see(page, '4/5 done')
  const record = () => bench.app.store.settings.onboarding
  await expect.poll(record).toMatchObject({ mediaAt: expect.any(Number), completedAt: null })
  bench.model.reply({ tools: [{ name: 'web_fetch', args: { url: 'nowhere' } }] }, 'Found nothing.')
  await say(page, 'Look it up on the web')
  await page.waitForSelector(named('Get started complete, Restart tour'))
  await expect.poll(record).toMatchObject({ startedAt: null, completedAt: expect.any(Number) })

  await press(page, 'Settings')
  const status = await page.waitForSelector(`${named('Get started tour')} small`)
  expect(await status!.evaluate((line) => line.textContent)).toBe('complete')
  await page.locator(`${named('Get started tour')} button`).click()
  await expect.poll(record).toMatchObject({ startedAt: expect.any(Number), completedAt: expect.any(Number) })
  expect(await page.$(CHECKLIST)).toBeNull()
})
