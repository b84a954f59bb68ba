// Tells a person who has no terminal in front of them. Plain JavaScript for any Node from 18 on.
import { spawn } from 'node:child_process'

const IS_WIN = process.platform === 'win32'
const IS_MAC = process.platform === 'darwin'

/** What the person's desktop brings for it: a dialog, else a notice that stays, else the X server's own. */
const LINUX = `
has() { command -v "$1" >/dev/null; }
[ "$4" = news ] && kind=info box=msgbox urgency=1 stays=-1 || kind=error box=error urgency=2 stays=0
has zenity && exec zenity --$kind --no-markup --width=440 --title="$1" --text="$2"
has kdialog && exec kdialog --title "$1" --$box "$2"
service=org.freedesktop.Notifications
export XDG_RUNTIME_DIR="\${XDG_RUNTIME_DIR:-/run/user/$(id -u)}"
gdbus call --session --dest $service --object-path /org/freedesktop/Notifications --method $service.Notify \
  -- "$1" 0 "$3" "$1" "$2" [] '{"urgency": <byte '$urgency'>}' $stays || exec xmessage -center -title "$1" "$2"
`
const MAC = (/** @type {boolean} */ isNews) =>
  `on run {heading, reason}\ndisplay alert heading message reason as ${isNews ? 'informational' : 'critical'}\nend run`
const WINDOWS = (/** @type {boolean} */ isNews) =>
  `(New-Object -ComObject WScript.Shell).Popup($env:REASON, 0, $env:TITLE, ${isNews ? 64 : 16})`

/**
 * It needs neither a web engine nor room on the disk, and stays when this program ends, unless what it gives is ended
 * before.
 * @param {string} title
 * @param {string} reason
 * @param {string} icon
 * @param {{ isNews?: boolean, env?: NodeJS.ProcessEnv }} [options]
 */
export function showAlert(title, reason, icon, { isNews = false, env = process.env } = {}) {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env
  const hasScreen = IS_WIN || IS_MAC || DISPLAY || WAYLAND_DISPLAY
  if (process.stderr.isTTY || !hasScreen) return
  const [program, args] = IS_WIN
    ? ['powershell.exe', ['-NoProfile', '-Command', WINDOWS(isNews)]]
    : IS_MAC
      ? ['osascript', ['-e', MAC(isNews), title, reason]]
      : ['sh', ['-c', LINUX, 'alert', title, reason, icon, isNews ? 'news' : '']]
  const shown = spawn(program, args, {
    env: { ...env, TITLE: title, REASON: reason },
    detached: true,
    stdio: 'ignore',
    windowsHide: true,
  })
  shown.on('error', () => {})
  shown.unref()
  return shown
}
