import { expect, test, vi } from 'vitest'
import { members } from '../../core/playbooks/members.ts'
import { DAILY, setClock, utc } from '../../core/schedules/clock.ts'
import { start } from '../../start.ts'
import { openPage } from '../page.ts'

test("a member's hidden page tells of reminders at once, and shows them when it is looked at", async () => {
  setClock('2026-12-21T07:59')
  await using bench = await start()
  await using org = await members(bench)
  const { acme, ann, bob } = org
  for (const title of ['Water', 'Call Bob', 'Pills'])
    await ann.post('/api/schedules', { ...DAILY, title, prompt: title })
  await bob.post('/api/schedules', DAILY)

  using page = await openPage(ann)
  await page.until(({ web }) => web)
  const notices: unknown[] = []
  const seen = new EventTarget()
  const view = { hidden: true, addEventListener: seen.addEventListener.bind(seen), removeEventListener() {} }
  vi.stubGlobal('document', view)
  vi.stubGlobal(
    'Notification',
    class {
      static permission = 'granted'
      constructor(title: string, { body }: NotificationOptions) {
        notices.push([title, body])
      }
    },
  )
  setClock('2026-12-21T08:00')
  acme.schedules.tickNow()
  await vi.waitUntil(() => notices.length)
  expect(notices).toEqual([['3 reminders', 'Water · Call Bob · Pills']])
  expect(acme.schedules.unseen('ann@acme.example')).toMatchObject([
    { dueAt: utc('2026-12-21T08:00') },
    {},
    {},
  ])
  expect(page.state.ui.toast).toBeNull()

  // What another window has shown does not come again.
  const [, , { id, dueAt }] = acme.schedules.unseen('ann@acme.example')
  await ann.post('/api/reminders/seen', { seen: [{ id, dueAt }] })
  view.hidden = false
  seen.dispatchEvent(new Event('visibilitychange'))
  await page.until(({ ui }) => ui.toast?.text === '2 reminders: Water · Call Bob')
})
