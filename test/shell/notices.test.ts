import { spawn } from 'node:child_process'
import { once } from 'node:events'
import dbus from 'dbus-native'
import { expect, test } from 'vitest'
import { linuxNotices } from '../../shell/desktop/linux/notices.ts'

const NAME = 'org.freedesktop.Notifications'

test('a notice reaches the desktop as plain text, and its click comes back', async () => {
  const daemon = spawn('dbus-daemon', ['--session', '--print-address', '--nofork'])
  const [address] = await once(daemon.stdout, 'data')
  process.env.DBUS_SESSION_BUS_ADDRESS = String(address).trim()

  const shown: any[] = []
  const service = dbus.defineInterface({
    name: NAME,
    methods: {
      GetServerInformation: {
        in: {},
        out: { name: 's', vendor: 's', version: 's', spec: 's' },
        handler: () => ({ name: 'test', vendor: '', version: '1', spec: '1.2' }),
      },
      Notify: {
        in: {
          app: 's',
          replaces: 'u',
          icon: 's',
          title: 's',
          body: 's',
          actions: 'as',
          hints: 'a{sv}',
          time: 'i',
        },
        out: { id: 'u' },
        handler: (notice: any) => shown.push(notice),
      },
    },
    signals: { ActionInvoked: { args: { id: 'u', action: 's' } } },
  } as any) as any
  const notify = linuxNotices('Brennic AI', '/icon.png')
  // Nobody shows notices yet.
  expect(notify('Early', '', () => {})).toBe(false)

  const desktop = dbus.sessionBus({ plainValues: true })
  await (desktop as any).export('/org/freedesktop/Notifications', service)
  await desktop.ownName(NAME)
  let clicks = 0
  await expect.poll(() => notify('Done', 'a < b', () => clicks++)).toBe(true)
  await expect.poll(() => shown).toMatchObject([{ app: 'Brennic AI', title: 'Done', body: 'a &lt; b' }])
  await expect
    .poll(() => {
      service.emit.ActionInvoked(1, 'default')
      return clicks
    })
    .toBeGreaterThan(0)
  await desktop.close()
  daemon.kill()
})
