import type { MessageBus } from 'dbus-native'
import { clickItem, type MenuEntry, SEPARATOR } from '../tray.ts'

export const MENU_PATH = '/MenuBar'
const ROOT = 0
const NODE = '(ia{sv}av)'

/** Offers a menu for the panel to draw. Gives what changes it. */
export async function exportMenu(bus: MessageBus, menu: MenuEntry[]): Promise<(menu: MenuEntry[]) => void> {
  const { defineInterface, Variant } = (await import('dbus-native')).default
  let revision = 1
  /** The panel knows each entry by a number, from 1 on: its place in this list. */
  const known: string[] = []
  const numberOf = (id: string) => known.indexOf(id) + 1 || known.push(id)

  function propertiesOf(entry: MenuEntry) {
    if (entry === SEPARATOR) return { type: new Variant('s', 'separator') }
    // A single underscore would mark the next letter as the item's key.
    const label = entry.label.replaceAll('_', '__')
    return { label: new Variant('s', label), enabled: new Variant('b', !!entry.click) }
  }
  const rows = (): [number, Record<string, unknown>][] =>
    menu.map((entry, place) => [
      numberOf(entry === SEPARATOR ? `${entry} ${place}` : entry.id),
      propertiesOf(entry),
    ])

  function layoutOf(id: number) {
    if (id !== ROOT) return [id, new Map(rows()).get(id) ?? {}, []]
    const children = rows().map((row) => new Variant(NODE, [...row, []]))
    return [ROOT, { 'children-display': new Variant('s', 'submenu') }, children]
  }

  function hear(id: number, event: string): void {
    if (event === 'clicked') clickItem(menu, known[id - 1])
  }

  const offer = defineInterface({
    name: 'com.canonical.dbusmenu',
    methods: {
      GetLayout: {
        in: { id: 'i', depth: 'i', names: 'as' },
        out: { revision: 'u', layout: NODE },
        handler: ({ id }) => ({ revision, layout: layoutOf(id) }),
      },
      GetGroupProperties: {
        in: { ids: 'ai', names: 'as' },
        out: { properties: 'a(ia{sv})' },
        handler: ({ ids }) => rows().filter(([id]) => !ids.length || ids.includes(id)),
      },
      Event: {
        in: { id: 'i', event: 's', data: 'v', time: 'u' },
        handler: ({ id, event }) => hear(id, event),
      },
      EventGroup: {
        in: { events: 'a(isvu)' },
        out: { unknown: 'ai' },
        handler: ({ events }) => {
          for (const [id, event] of events) hear(id, event)
          return []
        },
      },
      AboutToShow: { in: { id: 'i' }, out: { isStale: 'b' }, handler: () => false },
      AboutToShowGroup: {
        in: { ids: 'ai' },
        out: { stale: 'ai', unknown: 'ai' },
        handler: () => ({ stale: [], unknown: [] }),
      },
    },
    properties: {
      Version: { type: 'u', access: 'read', value: 3 },
      Status: { type: 's', access: 'read', value: 'normal' },
    },
    signals: {
      LayoutUpdated: { args: { revision: 'u', parent: 'i' } },
      ItemsPropertiesUpdated: { args: { changed: 'a(ia{sv})', removed: 'a(ias)' } },
    },
  })
  await bus.export(MENU_PATH, offer)

  return (next) => {
    const before = new Map(rows())
    menu = next
    const now = rows()
    const changed = now.filter(
      ([id, row]) => before.has(id) && JSON.stringify(before.get(id)) !== JSON.stringify(row),
    )
    if (changed.length) offer.emit.ItemsPropertiesUpdated(changed, [])
    // Some panels close an open menu for this, so it is kept for when entries come, go or move.
    if (String(now.map(([id]) => id)) !== String([...before.keys()]))
      offer.emit.LayoutUpdated(++revision, ROOT)
  }
}
