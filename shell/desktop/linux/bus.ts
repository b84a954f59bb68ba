import { setImmediate as nextTurn } from 'node:timers/promises'
import type { MessageBus } from 'dbus-native'

const PATIENCE = 3000
const STEP = 100
const SYSTEM_BUS = 'unix:path=/run/dbus/system_bus_socket'

const buses: Map<string | undefined, Promise<MessageBus | null>> = new Map()

/** The message bus of the person's desktop; none where there is no desktop. */
export const sessionBus = () => bus(process.env.DBUS_SESSION_BUS_ADDRESS)

/** The message bus of the computer's own services. */
export const systemBus = () => bus(process.env.DBUS_SYSTEM_BUS_ADDRESS || SYSTEM_BUS)

const bus = (address: string | undefined) =>
  buses.getOrInsertComputed(address, async () => (address ? connect(address).catch(() => null) : null))

async function connect(busAddress: string): Promise<MessageBus> {
  // Loading the library holds this process: at the start the web engine is to be on its way first.
  await nextTurn()
  const { default: dbus } = await import('dbus-native')
  const connected = dbus.createClient({ busAddress, plainValues: true })
  // A bus that goes away takes its services with it, not the program.
  connected.connection.on('error', () => {})
  const hello = { destination: 'org.freedesktop.DBus', path: '/org/freedesktop/DBus', member: 'GetId' }
  await askBriefly(connected, { ...hello, interface: 'org.freedesktop.DBus' })
  return connected
}

/**
 * Gives up after a few seconds, which are counted in steps: while the core loads on a slow PC this process hears
 * nothing, and a plain deadline would pass with the answer lying there unread.
 */
export async function askBriefly(bus: MessageBus, call: Parameters<MessageBus['invoke']>[0]): Promise<void> {
  const late = new AbortController()
  let left = PATIENCE
  const timer = setInterval(() => {
    left -= STEP
    if (left <= 0) late.abort()
  }, STEP)
  try {
    await bus.invoke(call, { signal: late.signal, timeout: 0 })
  } finally {
    clearInterval(timer)
  }
}

/** Calls back with what each such signal carries, whoever sends it. */
export async function onSignal(
  bus: MessageBus | null,
  path: string,
  sender: string,
  member: string,
  heard: (...values: any[]) => void,
): Promise<void> {
  if (!bus) return
  bus.signals.on(bus.mangle(path, sender, member), (values: unknown[]) => heard(...values))
  await bus.watch(`type='signal',path='${path}',interface='${sender}',member='${member}'`).catch(() => {})
}
