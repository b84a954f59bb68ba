import { onSignal, sessionBus, systemBus } from './bus.ts'

const LOGIN_PATH = '/org/freedesktop/login1'
const LOGIN = 'org.freedesktop.login1.Manager'
const SCREEN_SAVERS = [
  ['/org/freedesktop/ScreenSaver', 'org.freedesktop.ScreenSaver'],
  ['/org/gnome/ScreenSaver', 'org.gnome.ScreenSaver'],
  ['/org/cinnamon/ScreenSaver', 'org.cinnamon.ScreenSaver'],
  ['/org/xfce/ScreenSaver', 'org.xfce.ScreenSaver'],
]

/** Tells when the computer wakes up and when the person unlocks the screen. */
export async function watchSession(woke: () => void): Promise<void> {
  const whenOver = (begins: boolean) => {
    if (!begins) woke()
  }
  await onSignal(await systemBus(), LOGIN_PATH, LOGIN, 'PrepareForSleep', whenOver)
  const session = await sessionBus()
  for (const [path, sender] of SCREEN_SAVERS) await onSignal(session, path, sender, 'ActiveChanged', whenOver)
}
