"""Asks the desktop portal for a screenshot, under the token that it is given, and prints one line of JSON."""
import contextlib
import json
import sys

FAILED, NO_RESPONSE = 3, 4
NO_BINDINGS = 69
APP_ID = "brennic-ai"
PORTAL, PATH = "org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop"
# Seconds.
TO_REGISTER, TO_ASK, TO_RESPOND = 10, 15, 25

try:
    from gi.repository import Gio, GLib
except ImportError as error:
    print(json.dumps({"code": FAILED, "error": f"python3-gi is missing ({error})"}))
    sys.exit(NO_BINDINGS)


def take_screenshot(token):
    bus = Gio.bus_get_sync(Gio.BusType.SESSION)
    loop = GLib.MainLoop()
    answer = {"code": NO_RESPONSE}

    def call(interface, method, seconds, *arguments):
        values = GLib.Variant("(sa{sv})", arguments)
        bus.call_sync(PORTAL, PATH, interface, method, values, None, Gio.DBusCallFlags.NONE, seconds * 1000)

    def responded(_bus, _sender, _path, _interface, _signal, values):
        code, results = values.unpack()
        answer.update(code=code, uri=results.get("uri"))
        loop.quit()

    # By this name the desktop finds the permission. Older portals know no names, and ask the person.
    with contextlib.suppress(GLib.Error):
        call("org.freedesktop.host.portal.Registry", "Register", TO_REGISTER, APP_ID, {})

    # The response may come before the call has returned.
    request = f"{PATH}/request/{bus.get_unique_name()[1:].replace('.', '_')}/{token}"
    bus.signal_subscribe(
        PORTAL, "org.freedesktop.portal.Request", "Response", request, None, Gio.DBusSignalFlags.NONE, responded
    )
    options = {"handle_token": GLib.Variant("s", token), "interactive": GLib.Variant("b", False)}
    call("org.freedesktop.portal.Screenshot", "Screenshot", TO_ASK, "", options)
    GLib.timeout_add_seconds(TO_RESPOND, loop.quit)
    loop.run()
    return answer


try:
    print(json.dumps(take_screenshot(sys.argv[1])))
except GLib.Error as error:
    print(json.dumps({"code": FAILED, "error": error.message}))
