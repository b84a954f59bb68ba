import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import dbus from 'dbus-native'
import { vi } from 'vitest'
import { freshFolder } from '../start.ts'

const WATCHER = 'org.kde.StatusNotifierWatcher'
const NOTICES = 'org.freedesktop.Notifications'
const ITEM = { path: '/StatusNotifierItem', interface: 'org.kde.StatusNotifierItem' }
const MENU = { path: '/MenuBar', interface: 'com.canonical.dbusmenu' }

/** The bus knows of no services, so it starts none of those that the machine has. */
const BUS = `<busconfig><type>session</type><listen>unix:tmpdir=/tmp</listen><policy context="default">
<allow send_destination="*"/><allow receive_sender="*"/><allow own="*"/></policy></busconfig>`

/** A message bus of its own; `process.env.DBUS_SESSION_BUS_ADDRESS` names it. */
export async function startBus() {
  const file = join(await freshFolder(), 'bus.xml')
  await writeFile(file, BUS)
  const daemon = spawn('dbus-daemon', [`--config-file=${file}`, '--print-address', '--nofork'])
  const [said] = await once(daemon.stdout, 'data')
  const address = String(said).trim()
  process.env.DBUS_SESSION_BUS_ADDRESS = address
  return { address, [Symbol.dispose]: () => void daemon.kill() }
}

export type Panel = Awaited<ReturnType<typeof startPanel>>

/** Plays the desktop's panel on that bus: its tray, and its notices. Like a real one, it asks only when told to. */
export async function startPanel() {
  const bus = dbus.sessionBus({ plainValues: true })
  const notices: { app: string; title: string; body: string; time: number }[] = []
  const shows = { tooltip: '', menu: [] as [id: number, label: string][] }
  let destination = ''
  const call = async (at: typeof ITEM, member: string, signature: string, ...body: unknown[]): Promise<any> =>
    bus.invoke({ destination, ...at, member, signature, body })

  async function readTooltip(): Promise<void> {
    const properties = { ...ITEM, interface: 'org.freedesktop.DBus.Properties' }
    shows.tooltip = (await call(properties, 'GetAll', 's', ITEM.interface)).ToolTip[2]
  }
  async function readMenu(): Promise<void> {
    const [, [, , rows]] = await call(MENU, 'GetLayout', 'iias', 0, -1, [])
    shows.menu = rows.map(([id, { label = '-', enabled = true }]: any) => [
      id,
      enabled ? label : `(${label})`,
    ])
  }
  bus.connection.on('message', ({ member }: any) => {
    if (member === 'NewToolTip') readTooltip().catch(() => {})
    if (member === 'LayoutUpdated' || member === 'ItemsPropertiesUpdated') readMenu().catch(() => {})
  })
  for (const at of [ITEM, MENU]) await bus.watch(`type='signal',interface='${at.interface}'`)

  const watcher = dbus.defineInterface({
    name: WATCHER,
    methods: {
      RegisterStatusNotifierItem: {
        in: { service: 's' },
        handler({ service }) {
          destination = service
          Promise.all([readTooltip(), readMenu()]).catch(() => {})
        },
      },
    },
  })
  const service = dbus.defineInterface({
    name: NOTICES,
    methods: {
      GetServerInformation: {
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
        handler: (notice) => notices.push(notice),
      },
    },
    signals: { ActionInvoked: { args: { id: 'u', action: 's' } } },
  })
  await bus.export('/StatusNotifierWatcher', watcher)
  await bus.export('/org/freedesktop/Notifications', service)
  for (const name of [WATCHER, NOTICES]) await bus.ownName(name)

  return {
    notices,
    tooltip: () => shows.tooltip,
    /** A greyed item stands in brackets, a separator is a dash. */
    menu: () => shows.menu.map(([, label]) => label),
    clickIcon: () => call(ITEM, 'Activate', 'ii', 0, 0),
    async choose(label: string): Promise<void> {
      const [id] = await vi.waitUntil(() => shows.menu.find((row) => row[1] === label))
      // A program that quits does not answer.
      call(MENU, 'Event', 'isvu', id, 'clicked', new dbus.Variant('i', 0), 0).catch(() => {})
    },
    clickNewestNotice() {
      const id = notices.length
      // GNOME tells of each click twice.
      service.emit.ActionInvoked(id, 'default')
      service.emit.ActionInvoked(id, 'default')
    },
    [Symbol.asyncDispose]: () => bus.close(),
  }
}
