import type { OpenTarget } from '../api/shell.ts'
import type { AppState } from './state.ts'

interface WebNotice {
  kind: 'finished' | 'error' | 'approval'
  title: string
  body: string
  /** What a click shows. */
  target: OpenTarget
}

const MAX_BODY = 140

/** Tells a web-mode user of something while the page is hidden. On the desktop the program does it itself. */
export function notify({ web, settings, openTarget }: AppState, notice: WebNotice): void {
  const { kind, title, body, target } = notice
  const wanted = settings?.notifications
  const isWanted = !wanted || (wanted.enabled && wanted[kind === 'error' ? 'errors' : kind])
  if (!web || !isWanted || !document.hidden) return
  try {
    if (Notification.permission !== 'granted') return
    const shown = new Notification(title, { body: body.slice(0, MAX_BODY) })
    shown.onclick = () => {
      window.focus()
      openTarget(target)
      shown.close()
    }
  } catch {}
}
