import { expect, onTestFinished, test } from 'vitest'
import { config } from '../../../../core/config.ts'
import { FakeServer } from '../../../fakes/http-server.ts'
import { CODE, LinkedApp } from '../../../fakes/linked-app.ts'
import { start } from '../../../start.ts'
import { obstacles } from '../../inspect.ts'
import { clickAnswer, named, openWindow, press, pressText, see } from '../../window.ts'

const inSection = (title: string, selector: string) => `section${named(title)} ${selector}`

test('an app is linked by its code, its post is allowed on a card, and the org apps are read again', async () => {
  await using bench = await start()
  await using studio = await new LinkedApp().listen()
  const cloud = await new FakeServer().listen()
  onTestFinished(() => cloud.close())
  Object.assign(config, { appLink: studio.origin, cloudflareApi: cloud.origin, comfy: cloud.origin })
  bench.app.store.setSecret('cloudflareToken', 'cloud-token')
  const accounts = Promise.withResolvers<object>()
  cloud.on('GET /accounts', () => accounts.promise)
  cloud.on('GET /scripts', () => ({ result: [{ id: 'blog' }] }))

  const page = await openWindow(bench)
  const textOf = (selector: string) => page.$eval(selector, (element) => element.textContent)
  await press(page, 'Settings')
  await pressText(page, 'Apps & logins')
  await see(page, 'No apps linked yet.')
  await page.type(named('Link code'), `${CODE}x\n`)
  await see(page, 'That code is wrong or has expired.')
  await page.keyboard.press('Backspace')
  await page.keyboard.press('Enter')
  await page.waitForSelector(named('Unlink Studio'))

  bench.model.reply('READY: Click Share.', 'DONE: https://x/y')
  const job = studio.addPost()
  await studio.reaches(job, 'ready')
  await page.locator(inSection('Org apps', 'button')).click()
  await page.waitForSelector(`${named('Unlink Studio')}:disabled`)
  accounts.resolve({ result: [{ id: 'a1', name: 'Acme' }] })
  await see(page, '1 post being prepared now.')
  await see(page, 'Last read from Cloudflare')
  expect(await textOf(inSection('Org apps', '.card'))).toBe(
    'blogAcmesource not on this PCno domain · Worker blog',
  )
  expect(await obstacles(page)).toEqual([])

  expect(await textOf('.frame-approval footer')).toBe('AllowDeny')
  await page.focus('.frame-peek')
  await clickAnswer(page, '.frame-approval button')
  await studio.reaches(job, 'done')
  await press(page, 'Unlink Studio')
  await see(page, 'No apps linked yet.')
})
