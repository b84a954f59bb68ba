// Under Wayland only GNOME Shell knows the windows of other programs. core/screen/linux-windows.ts asks it here.
import Gio from 'gi://Gio'
import { activateWindow } from 'resource:///org/gnome/shell/ui/main.js'

const PATH = '/com/voravo/BrennicAI/Windows'
const INTERFACE = `<node><interface name="com.voravo.BrennicAI.Windows">
  <method name="List"><arg type="s" direction="out"/></method>
  <method name="Focused"><arg type="s" direction="out"/></method>
  <method name="Activate"><arg type="s" direction="in"/><arg type="s" direction="out"/></method>
  <method name="Frame"><arg type="s" direction="in"/><arg type="s" direction="out"/></method>
</interface></node>`

/** An answer with a straight apostrophe would reach Brennic AI in other quotes than it reads. */
const curly = (text) => text.replaceAll("'", '’')
const titleOf = (window) => curly(window?.get_title() ?? '')

/** The topmost first. */
const windows = () =>
  global
    .get_window_actors()
    .map((actor) => actor.meta_window)
    .filter((window) => titleOf(window) && !window.is_skip_taskbar())
    .reverse()

const METHODS = {
  List: () => JSON.stringify(windows().map(titleOf)),
  Focused: () => titleOf(global.display.focus_window),
  Activate(part) {
    const wanted = curly(part).toLowerCase()
    const all = windows()
    const window =
      all.find((one) => titleOf(one).toLowerCase() === wanted) ??
      all.find((one) => titleOf(one).toLowerCase().includes(wanted))
    if (window) activateWindow(window)
    return titleOf(window)
  },
  /** Where the window of that title lies, as JSON; empty without one. */
  Frame(title) {
    const window = windows().find((one) => titleOf(one) === curly(title))
    if (!window) return ''
    const { x, y, width, height } = window.get_frame_rect()
    return JSON.stringify({ x, y, width, height })
  },
}

export default class WindowsExtension {
  enable() {
    this.service = Gio.DBusExportedObject.wrapJSObject(INTERFACE, METHODS)
    this.service.export(Gio.DBus.session, PATH)
  }

  disable() {
    this.service.unexport()
    this.service = null
  }
}
