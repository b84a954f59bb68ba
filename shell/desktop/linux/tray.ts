/** The icon as a status notifier item: the panels of today's desktops ask for it over the message bus. */
import { readFile } from 'node:fs/promises'
import type { MessageBus } from 'dbus-native'
import type { Tray, TrayContent, TrayListeners } from '../tray.ts'
import { askBriefly, onSignal, sessionBus } from './bus.ts'
import { exportMenu, MENU_PATH } from './tray-menu.ts'

const ITEM = 'org.kde.StatusNotifierItem'
const ITEM_PATH = '/StatusNotifierItem'
const WATCHER = 'org.kde.StatusNotifierWatcher'
const WATCHER_PATH = '/StatusNotifierWatcher'
const BUS = 'org.freedesktop.DBus'
const BYTES = 4

interface TrayIcon {
  appId: string
  appName: string
  /** Files of square pictures, four bytes for each pixel: opacity, red, green, blue. */
  pictures: string[]
}

type Show = (content: TrayContent) => void

export function linuxTray(icon: TrayIcon, listeners: TrayListeners): Tray {
  let ready: Promise<Show | undefined> | undefined
  return {
    show(content) {
      ready ??= open(icon, content, listeners).catch((error) => void console.error('No tray icon:', error))
      void ready.then((show) => show?.(content))
    },
  }
}

async function open(icon: TrayIcon, first: TrayContent, listeners: TrayListeners): Promise<Show | undefined> {
  const bus = await sessionBus()
  if (!bus) return
  const setMenu = await exportMenu(bus, first.menu)
  const setTooltip = await exportItem(bus, icon, first.tooltip, listeners.clicked)
  await stayRegistered(bus, listeners.shown)
  return ({ menu, tooltip }) => {
    setMenu(menu)
    setTooltip(tooltip)
  }
}

async function exportItem(bus: MessageBus, icon: TrayIcon, tooltip: string, clicked: () => void) {
  const { defineInterface } = (await import('dbus-native')).default
  const pictures = await Promise.all(icon.pictures.map((file) => readFile(file)))
  const sizeOf = (pixels: Buffer) => Math.sqrt(pixels.length / BYTES)
  const fixed = (type: string, value: unknown) => ({ type, access: 'read' as const, value })
  const at = { x: 'i', y: 'i' }

  const item = defineInterface({
    name: ITEM,
    methods: {
      Activate: { in: at, handler: () => void clicked() },
      SecondaryActivate: { in: at, handler: () => void clicked() },
      Scroll: { in: { delta: 'i', orientation: 's' }, handler: () => {} },
    },
    properties: {
      Category: fixed('s', 'ApplicationStatus'),
      Id: fixed('s', icon.appId),
      Title: fixed('s', icon.appName),
      Status: fixed('s', 'Active'),
      IconName: fixed('s', ''),
      IconPixmap: fixed(
        'a(iiay)',
        pictures.map((pixels) => [sizeOf(pixels), sizeOf(pixels), pixels]),
      ),
      ToolTip: { type: '(sa(iiay)ss)', access: 'read', get: () => ['', [], tooltip, ''] },
      ItemIsMenu: fixed('b', false),
      Menu: fixed('o', MENU_PATH),
    },
    signals: { NewToolTip: {} },
  })
  await bus.export(ITEM_PATH, item)
  return (text: string) => {
    if (text === tooltip) return
    tooltip = text
    item.emit.NewToolTip()
  }
}

/** Panels come and go, and each new one knows nothing of the icons before it. */
async function stayRegistered(bus: MessageBus, shown: TrayListeners['shown']): Promise<void> {
  const call = {
    destination: WATCHER,
    path: WATCHER_PATH,
    interface: WATCHER,
    signature: 's',
    body: [bus.name],
  }
  const register = () =>
    askBriefly(bus, { ...call, member: 'RegisterStatusNotifierItem' }).then(
      () => shown(true),
      () => shown(false),
    )
  await onSignal(bus, '/org/freedesktop/DBus', BUS, 'NameOwnerChanged', (name, _before, owner) => {
    if (name !== WATCHER) return
    if (owner) void register()
    else shown(false)
  })
  bus.connection.once('end', () => shown(false))
  void register()
}
