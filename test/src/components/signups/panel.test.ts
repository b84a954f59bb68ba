import { expect, test } from 'vitest'
import { call, permitSite } from '../../../core/signups/permit-site.ts'
import { withBrowser } from '../../../fakes/browser.ts'
import { start } from '../../../start.ts'
import { clickAnswer, gone, named, openWindow, press, see } from '../../window.ts'

test('the person queues a site, watches its sign-up and answers its cards', async () => {
  const { url, sent } = await permitSite()
  await using bench = await start()
  await using browser = withBrowser(bench)
  await bench.post('/api/signups', { url: 'old.example' })
  browser.newTab()
  const page = await openWindow(bench)

  await see(page, '1 site in the sign-up queue')
  await press(page, 'Open sign-up queue in the browser panel')
  await page.waitForSelector(named('Sign-up for old.example'))
  await press(page, 'Add a site')
  await press(page, 'Save this site')
  await see(page, 'Type a site name or an address first')
  await page.type('.signups-form input', ' Permits ')
  for (const need of ['COI', 'EIN', 'uploads', 'COI']) await press(page, `Needs ${need}`)
  await press(page, 'Cancel adding a site')
  await press(page, 'Add a site')
  await press(page, 'Save this site')
  await gone(page, '.signups-form')
  expect(await bench.get('/api/signups')).toMatchObject([{ site: 'Permits', needs: ['EIN', 'uploads'] }, {}])

  await press(page, 'Remove Permits')
  await press(page, 'Remove old.example')
  await gone(page, named('Keep Permits'))
  await press(page, 'Yes, remove old.example')
  await gone(page, named('Sign-up for old.example'))

  const { promise: wait, resolve: goOn } = Promise.withResolvers<void>()
  bench.model.reply(
    { ...call('browser_open', { url }), wait },
    call('signup_needs_you', { what: 'Accept the terms' }),
    call('signup_submit', { ref: 3, what: 'the registration' }),
    'The account is made.',
  )
  await press(page, 'Start sign-up for Permits')
  await press(page, 'Watch sign-up for Permits')
  await page.waitForSelector('#agents-panel ::-p-text(Sign up for Permits)')
  goOn()

  // The card brings the form up, though the panel was left on its start view.
  await see(page, 'Your turn in the Browser panel')
  await page.waitForSelector('.browser-page img')
  await clickAnswer(page, `${named('Approval needed: signup_needs_you')} button::-p-text(Done)`)
  await see(page, 'Submit this form?')
  await clickAnswer(page, `${named('Approval needed: signup_submit')} button::-p-text(Allow)`)
  await expect.poll(sent).toHaveLength(1)
  await bench.event('agent.status', ({ status }) => status === 'done')
  await press(page, 'Show browser start view')
  await page.waitForSelector('.signups-card ::-p-text(form submitted)')
})
