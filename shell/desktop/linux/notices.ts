import type { MessageBus } from 'dbus-native'
import { onSignal, sessionBus } from './bus.ts'

const NAME = 'org.freedesktop.Notifications'
const PATH = '/org/freedesktop/Notifications'
/** The service decides how long a notice stays. */
const USUAL_TIME = -1
const NO_END = 0

type Notify = (title: string, body: string, clicked: () => void, stays?: boolean) => boolean

/**
 * Native notices through the desktop's own service; `notify` is false while there is none. What comes while it is
 * being asked, as at a start, is shown once it has answered, and counts as not shown until then.
 */
export function linuxNotices(appName: string, icon: string): Notify {
  const clicks: Map<number, () => void> = new Map()
  let bus: MessageBus | null = null
  let asking = false
  let listening: Promise<unknown> | undefined
  let held: Parameters<Notify>[] = []

  const call = (member: string, signature?: string, body?: unknown[]) =>
    bus!.invoke({ destination: NAME, path: PATH, interface: NAME, member, signature, body })

  /** Only once, however often the service goes and comes: else each click would count several times. */
  const listen = (found: MessageBus) =>
    Promise.all([
      onSignal(found, PATH, NAME, 'ActionInvoked', (id: number) => {
        const clicked = clicks.get(id)
        // GNOME tells of each click twice.
        clicks.delete(id)
        clicked?.()
      }),
      onSignal(found, PATH, NAME, 'NotificationClosed', (id: number) => clicks.delete(id)),
    ])

  /** The desktop's panel may start after us. */
  async function ask(): Promise<void> {
    if (asking) return
    asking = true
    const found = await sessionBus()
    try {
      if (!found) return
      bus = found
      await call('GetServerInformation')
      // A panel that starts anew has lost its notices, and numbers others the same.
      clicks.clear()
      await (listening ??= listen(found))
    } catch {
      bus = null
    } finally {
      asking = false
      if (bus) for (const notice of held) showOrForget(...notice)
      held = []
    }
  }

  async function show(title: string, body: string, clicked: () => void, stays = false): Promise<void> {
    const actions = ['default', 'Open']
    const notice = [appName, 0, icon, title, escaped(body), actions, [], stays ? NO_END : USUAL_TIME]
    clicks.set(await call('Notify', 'susssasa{sv}i', notice), clicked)
  }

  const showOrForget: (...notice: Parameters<Notify>) => void = (...notice) =>
    void show(...notice).catch(() => {
      bus = null
    })

  void ask()
  return (...notice) => {
    if (!bus || asking) {
      held.push(notice)
      void ask()
      return false
    }
    showOrForget(...notice)
    return true
  }
}

/** Bodies are markup to many desktops. */
const escaped = (text: string) => text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;')
