import { kindEnabled, MAX_NOTICE_BODY, type NoticeKind, type OpenTarget } from '../../common/tray.ts'
import type { AppState } from './state.ts'

interface WebNotice {
  /** Names the piece of news: when several tabs tell it, one notice takes the place of the other. */
  tag: string
  kind: NoticeKind
  title: string
  body: string
  /** What a click shows. */
  target: OpenTarget
}

/** Tells a web-mode user of something while the page is hidden. On the desktop the program does it itself. */
export function notify({ web, settings, openTarget }: AppState, notice: WebNotice): void {
  const { tag, kind, title, body, target } = notice
  if (!web || !kindEnabled(settings?.notifications, kind) || !document.hidden) return
  try {
    if (Notification.permission !== 'granted') return
    const shown = new Notification(title, { tag, body: body.slice(0, MAX_NOTICE_BODY) })
    shown.onclick = () => {
      window.focus()
      openTarget(target)
      shown.close()
    }
  } catch {}
}
