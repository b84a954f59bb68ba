import { expect, test } from 'vitest'
import { freeAddress, GATEWAY } from '../../../fakes/hermes.ts'
import { fakeProgram } from '../../../fakes/program.ts'
import { start } from '../../../start.ts'
import { named, openWindow, press, pressText } from '../../window.ts'
import { shows } from './tabs.ts'

const CARD = `section${named('Hermes Agent')}`

test('the status bar leads to the tab, which starts the gateway, shows its log and stops it', async () => {
  fakeProgram('hermes', GATEWAY)
  await using bench = await start({
    settings: { hermes: { baseUrl: await freeAddress(), model: 'hermes-agent' } },
  })
  const page = await openWindow(bench)
  await press(page, 'Hermes Agent')
  await shows(page, 'Stopped', CARD)

  bench.app.store.setSecret('openrouterKey', 'bad-key')
  await pressText(page, 'Start Hermes')
  await shows(page, 'Hermes gateway did not come up.')

  bench.app.store.setSecret('openrouterKey', 'test-key')
  await pressText(page, 'Start Hermes')
  await shows(page, 'Running', CARD)
  await shows(page, 'listening on', named('Gateway log'))
  await page.locator(`${CARD} button::-p-text(Stop)`).click()
  await shows(page, 'Stopped', CARD)
  expect(bench.app.hermes!.proc).toBeNull()
})
