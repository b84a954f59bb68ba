import type { MessageBus } from 'dbus-native'

const PATIENCE = 3000
const SYSTEM_BUS = 'unix:path=/run/dbus/system_bus_socket'

const buses: Map<string | undefined, Promise<MessageBus | null>> = new Map()

/** The message bus of the person's desktop; none where there is no desktop. */
export const sessionBus = () => bus(process.env.DBUS_SESSION_BUS_ADDRESS)

/** The message bus of the computer's own services. */
export const systemBus = () => bus(process.env.DBUS_SYSTEM_BUS_ADDRESS || SYSTEM_BUS)

function bus(address: string | undefined): Promise<MessageBus | null> {
  let known = buses.get(address)
  if (!known) {
    known = address ? connect(address).catch(() => null) : Promise.resolve(null)
    buses.set(address, known)
  }
  return known
}

async function connect(busAddress: string): Promise<MessageBus> {
  const { default: dbus } = await import('dbus-native')
  const connected = dbus.createClient({ busAddress, plainValues: true })
  // A bus that goes away takes its services with it, not the program.
  connected.connection.on('error', () => {})
  const hello = { destination: 'org.freedesktop.DBus', path: '/org/freedesktop/DBus', member: 'GetId' }
  await connected.invoke({ ...hello, interface: 'org.freedesktop.DBus' }, { timeout: PATIENCE })
  return connected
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
