import { expect, test } from 'vitest'
import { never } from '../../../core/research/script.ts'
import { answered, DEADLINE, SENTENCES, TOO_LATE, verifyBench } from '../../../core/verification/script.ts'
import { lastUserText } from '../../../fakes/model-server.ts'
import { obstacles } from '../../inspect.ts'
import { draftIn, gone, named, openChat, openWindow, press, pressText, say, see } from '../../window.ts'

test('an answer is checked, stopped and checked again, and only what is contradicted goes back', async () => {
  const { bench, url, play, asked } = await verifyBench()
  const { chatId } = await answered(bench)
  const page = await openChat(bench, { id: chatId })
  play({ judge: never })
  await pressText(page, 'Check this answer')
  await see(page, 'Checking claim 1 of 5…')
  await page.waitForSelector('.verification-check:disabled::-p-text(Checking…)')
  await page.keyboard.type('Meanwhile')
  expect(await draftIn(page)).toBe('Meanwhile')
  await press(page, 'Stop verification')
  await see(page, 'Verification stopped.')
  await gone(page, '.verification .spinner')

  play()
  await pressText(page, 'Check this answer')
  await see(page, '4 checked: 1 verified, 1 contradicted, 2 unconfirmed, 1 not-checkable')
  await page.reload()
  await page.waitForSelector('.verification-check:disabled::-p-text(Checked)')
  await page.locator('[aria-label^="Contradicted: "]').click()
  await see(page, 'Source date: 2026-09-14')
  expect(await page.$eval('.verification a', (link) => [link.textContent, link.href])).toEqual([
    'localhost',
    url,
  ])
  expect(await obstacles(page)).toEqual([])

  await pressText(page, 'Fix contradicted claims')
  await expect.poll(() => asked('chat')).toHaveLength(2)
  expect(lastUserText(asked('chat')[1]).split('\n').slice(1, 4)).toEqual([
    'Contradicted sentences:',
    `- "${SENTENCES[1]}" — contradicted: ${TOO_LATE} Evidence: ${url} "${DEADLINE}"`,
    '',
  ])
})

test('the tick box checks the next answer and becomes the default', async () => {
  const { bench, play } = await verifyBench()
  play({ extractor: () => '{"claims": []}' })
  const page = await openWindow(bench)
  await press(page, 'Verify answers')
  await expect.poll(() => bench.app.store.settings.verifyDefault).toBe(true)
  await say(page, 'What do I need for the van?')
  await see(page, 'No checkable claims in this answer.')
  expect(await page.$(`${named('Answer verification')} button`)).toBeNull()
})

test('a check that failed says so at its button, which stays in view', async () => {
  const { bench, play } = await verifyBench()
  const { chatId } = await answered(bench)
  play({ extractor: () => 'I would rather not.' })
  const page = await openChat(bench, { id: chatId })
  await pressText(page, 'Check this answer')
  const button = await page.waitForSelector('.verification-check ::-p-text(The check failed. Check again)')
  await page.mouse.move(0, 0)
  expect(await button!.isVisible()).toBe(true)
  play()
  await pressText(page, 'The check failed. Check again')
  await page.waitForSelector('.verification-check:disabled::-p-text(Checked)')
})
