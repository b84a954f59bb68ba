"""Prints, as JSON, the controls of the window whose title holds BRENNIC_WINDOW, or else of the active one."""
import json
import os
import sys

NO_BINDINGS = 69
MAX_DEPTH = 10
MAX_CONTROLS = 350
# Milliseconds for one answer: a program that hangs must not hide the others.
PATIENCE = 1000
# Where GTK says the rows of a table lie that are scrolled away; it calls them showing.
NOWHERE = -2**31

try:
    import gi

    gi.require_version("Atspi", "2.0")
    from gi.repository import Atspi, GLib
except (ImportError, ValueError):
    sys.exit(NO_BINDINGS)

State = Atspi.StateType


def children(parent):
    try:
        for index in range(parent.get_child_count()):
            child = parent.get_child_at_index(index)
            if child:
                yield child
    except GLib.Error:
        return


def is_active(window):
    return window.get_state_set().contains(State.ACTIVE)


def title_of(window):
    try:
        return window.get_name() or ""
    except GLib.Error:
        return ""


def find_window(part):
    windows = [window for program in children(Atspi.get_desktop(0)) for window in children(program)]
    if part:
        return next((window for window in windows if part.lower() in title_of(window).lower()), None)
    return next(filter(is_active, windows), None)


def is_gtk4(window):
    """It knows places only within its window, and calls nothing but the window itself showing."""
    version = window.get_application().get_toolkit_version() or ""
    return (window.get_application().get_toolkit_name() or "").lower() == "gtk" and version.startswith("4.")


def walk(element, depth, gtk4, found):
    try:
        states = element.get_state_set()
        # What is scrolled away or on another tab keeps its size.
        if depth > 1 and not states.contains(State.VISIBLE if gtk4 else State.SHOWING):
            return
        box = element.get_extents(Atspi.CoordType.WINDOW if gtk4 else Atspi.CoordType.SCREEN)
        if box.width > 1 and box.height > 1 and box.x != NOWHERE:
            found.append({
                "name": element.get_name() or "",
                "role": element.get_role_name() or "control",
                "bounds": {"x": box.x, "y": box.y, "width": box.width, "height": box.height},
                "enabled": states.contains(State.SENSITIVE) or states.contains(State.ENABLED),
                "focused": states.contains(State.FOCUSED),
            })
    except GLib.Error:
        pass
    for child in children(element) if depth < MAX_DEPTH else ():
        if len(found) >= MAX_CONTROLS:
            return
        walk(child, depth + 1, gtk4, found)


Atspi.set_timeout(PATIENCE, PATIENCE)
window = find_window(os.environ.get("BRENNIC_WINDOW", ""))
if window:
    gtk4 = is_gtk4(window)
    controls = []
    walk(window, 1, gtk4, controls)
    print(json.dumps({"title": title_of(window), "relative": gtk4, "controls": controls}))
