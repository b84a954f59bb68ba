import { spawn } from 'node:child_process'
import { childEnv, IS_MAC, IS_WIN } from '../../core/system/platform.ts'
import { findSession } from './linux/startup.ts'

/** What the person's desktop brings for it: a dialog, else a notice that stays, else the X server's own. */
const LINUX = `
has() { command -v "$1" >/dev/null; }
has zenity && exec zenity --error --no-markup --width=440 --title="$1" --text="$2"
has kdialog && exec kdialog --title "$1" --error "$2"
service=org.freedesktop.Notifications
gdbus call --session --dest $service --object-path /org/freedesktop/Notifications --method $service.Notify \
  -- "$1" 0 "$3" "$1" "$2" [] '{"urgency": <byte 2>}' 0 || exec xmessage -center -title "$1" "$2"
`
const MAC = 'on run {heading, reason}\ndisplay alert heading message reason as critical\nend run'
const WINDOWS = '(New-Object -ComObject WScript.Shell).Popup($env:REASON, 0, $env:TITLE, 16)'

/**
 * Tells a person who has no terminal in front of them. It needs neither a web engine nor room on the disk, and
 * stays when this program ends.
 */
export function showAlert(title: string, reason: string, icon: string): void {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env
  const hasScreen = IS_WIN || IS_MAC || DISPLAY || WAYLAND_DISPLAY
  if (process.stderr.isTTY || !hasScreen) return
  if (!IS_WIN && !IS_MAC) findSession()
  const [program, args] = IS_WIN
    ? ['powershell.exe', ['-NoProfile', '-Command', WINDOWS]]
    : IS_MAC
      ? ['osascript', ['-e', MAC, title, reason]]
      : ['sh', ['-c', LINUX, 'alert', title, reason, icon]]
  const env = childEnv({ TITLE: title, REASON: reason })
  const shown = spawn(program, args, { env, detached: true, stdio: 'ignore', windowsHide: true })
  shown.on('error', () => {})
  shown.unref()
}
