import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { begin, bidArguments, bidBench, ended } from '../../../core/bids/script.ts'
import { never, refuse } from '../../../core/research/script.ts'
import { freshFolder } from '../../../start.ts'
import { obstacles } from '../../inspect.ts'
import { gone, named, openChat, openWindow, press, see } from '../../window.ts'

test('a pack that ended before the page was loaded can be downloaded, and another is stopped', async () => {
  const { bench, play } = await bidBench()
  const { file } = await ended(bench, await begin(bench))
  const page = await openWindow(bench)
  const downloadPath = await freshFolder()
  const browser = await page.browser().target().createCDPSession()
  await browser.send('Browser.setDownloadBehavior', {
    behavior: 'allow',
    downloadPath,
    browserContextId: page.browserContext().id,
  })
  await see(page, 'finished: 5 requirements, 75% must-have coverage')
  await press(page, 'Download proposal for Riverside')
  const [got, made] = [downloadPath, file!].map((folder) => join(folder, 'proposal.md'))
  await expect.poll(() => readFileSync(got, 'utf8')).toBe(readFileSync(made, 'utf8'))
  expect(await obstacles(page)).toEqual([])
  rmSync(made)
  await press(page, 'Download proposal for Riverside')
  await see(page, 'No proposal file yet')

  play({ drafter: never })
  const id = await begin(bench, { name: 'Harbour' })
  await press(page, 'Stop bid pack Harbour')
  expect((await ended(bench, id)).status).toBe('stopped')
  await gone(page, named('Stop bid pack Harbour'))
})

test('one that has failed goes on from its note in the chat, and from its line', async () => {
  const { bench, play } = await bidBench()
  const { id: chatId } = await bench.post('/api/chats')
  const page = await openChat(bench, { id: chatId })
  play({ pricer: refuse })
  bench.model.reply({ tools: [{ name: 'bid_pack', args: await bidArguments(bench) }] })
  await bench.ask(chatId, 'Start it')
  await page.waitForSelector(`.chat-answer ${named('Assistant status: Assistant hit an error')}`)
  await page.locator('.chat-answer button::-p-text(Continue)').click()
  await see(page, 'It goes on from its last finished step.')
  await expect.poll(async () => (await bench.get(`/api/chats/${chatId}`)).messages).toHaveLength(4)
  play()
  await press(page, 'Continue bid pack Riverside')
  await see(page, 'Bid pack "Riverside" finished.')
})
