import { expect, test } from 'vitest'
import { linuxNotices } from '../../shell/desktop/linux/notices.ts'
import { startBus, startPanel } from './panel.ts'

test('a notice reaches the desktop as plain text, and its click comes back', async () => {
  using _bus = await startBus()
  await using panel = await startPanel()
  const notify = linuxNotices('Brennic AI', '/icon.png')
  let clicks = 0
  // The service is only now asked, and the notice waits for its answer.
  expect(notify('Done', 'a < b', () => clicks++)).toBe(false)
  await expect
    .poll(() => panel.notices)
    .toMatchObject([{ app: 'Brennic AI', title: 'Done', body: 'a &lt; b' }])
  notify('Stays until it is closed', '', () => {}, true)
  await expect.poll(() => panel.notices.map(({ time }) => time)).toEqual([-1, 0])
  notify('Last', 'a < b', () => clicks++)
  await expect
    .poll(() => {
      panel.clickNewestNotice()
      return clicks
    })
    .toBeGreaterThan(0)
})

test('after the panel has crashed, a click counts once', async () => {
  using _bus = await startBus()
  const notify = linuxNotices('Brennic AI', '/icon.png')
  const heard: string[] = []
  for (const title of ['First', 'Second']) {
    await expect.poll(() => notify('Nobody shows this', '', () => {})).toBe(false)
    await using panel = await startPanel()
    await expect.poll(() => notify('Are you there?', '', () => {})).toBe(true)
    notify(title, '', () => heard.push(title))
    await expect.poll(() => panel.notices.at(-1)).toMatchObject({ title })
    await expect
      .poll(() => {
        panel.clickNewestNotice()
        return heard
      })
      .toContain(title)
  }
  expect(heard).toEqual(['First', 'Second'])
})
