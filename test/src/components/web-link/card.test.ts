import type { Page } from 'puppeteer-core'
import { expect, test, vi } from 'vitest'
import { NO_WEB_APP } from '../../../../common/web-link.ts'
import { configure } from '../../../config.ts'
import { ANN, withFrontEnd } from '../../../fakes/web-front-end.ts'
import { start } from '../../../start.ts'
import { named, openWindow, pressText, see } from '../../window.ts'
import { openTab, shows } from '../settings/tabs.ts'

const CARD = named('Brennic AI web')
const says = (page: Page, text: string) => shows(page, text, CARD)

test('the card leads from no web app to a link, and tells all that becomes of it', async () => {
  configure({ linkRetry: { first: 20, longest: 20 } })
  await using bench = await start()
  const page = await openWindow(bench)
  await openTab(page, 'Accounts')
  await says(page, NO_WEB_APP)
  await page.waitForSelector(`${CARD} button:disabled`)

  const front = await withFrontEnd(bench)
  await bench.put('/api/settings', { web: { link: { url: front.linkUrl } } })
  await says(page, 'the link lasts only until you quit')
  async function link(): Promise<void> {
    await page.locator(`${CARD} button::-p-text(Link this PC)`).click()
    await says(page, 'Waiting for you to approve this PC in your browser.')
    await front.visit(await vi.waitUntil(() => bench.bridge.opened.pop()), ANN)
    await says(page, `Linked as ${ANN.name} (Acme) · Connected`)
  }
  await link()

  await page.locator(`${CARD} [role=switch]`).click()
  await page.waitForSelector(`${CARD} [aria-checked=false]`)
  const asked = front.relay(front.pcs[0], { name: 'clipboard_read', approved: true })
  await see(page, 'web chat')
  await bench.post(`/api/approvals/${(await bench.event('approval.request')).id}`, { decision: 'deny' })
  expect((await asked).ok).toBe(false)

  front.instead['/link'] = [503, null]
  front.pcs[0].socket.terminate()
  await says(page, '· ReconnectingCould not reach Brennic AI web.')
  front.instead['/link'] = [403, null]
  await says(page, 'Link expired. Click Link this PC again')

  delete front.instead['/link']
  await link()
  await pressText(page, 'Unlink this PC')
  await shows(page, 'Not linked', `${CARD} [role=status]`)
})
