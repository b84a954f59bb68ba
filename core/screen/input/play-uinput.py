"""Plays the list on standard input (see uinput.ts) on a keyboard and a pointer that exist for this one call.

When the program is killed the devices vanish, and the kernel lets go of their keys.
"""
import contextlib
import ctypes
import fcntl
import json
import os
import signal
import struct
import sys
import time

NO_DEVICES = 3
# Seconds: for the desktop to pick the devices up, and to read the last event.
TO_APPEAR, TO_BE_READ = 0.5, 0.05

UI_DEV_CREATE, UI_DEV_DESTROY, UI_DEV_SETUP, UI_ABS_SETUP = 0x5501, 0x5502, 0x405C5503, 0x401C5504
UI_SET_EVBIT, UI_SET_KEYBIT, UI_SET_RELBIT, UI_SET_ABSBIT = 0x40045564, 0x40045565, 0x40045566, 0x40045567
EV_SYN, EV_KEY, EV_REL, EV_ABS = 0, 1, 2, 3
ABS_X, ABS_Y, REL_HWHEEL, REL_WHEEL = 0, 1, 6, 8
SYN_REPORT, AXIS_END = 0, 65535
BUS_VIRTUAL, VENDOR, VERSION = 0x06, 0x1D6B, 1
KEYS, BUTTONS = range(1, 249), (0x110, 0x111, 0x112)

ENABLE = {EV_KEY: UI_SET_KEYBIT, EV_REL: UI_SET_RELBIT, EV_ABS: UI_SET_ABSBIT}


def create(name, product, abilities):
    device = os.open(sys.argv[1], os.O_WRONLY | os.O_NONBLOCK)
    for kind, codes in abilities.items():
        fcntl.ioctl(device, UI_SET_EVBIT, kind)
        for code in codes:
            fcntl.ioctl(device, ENABLE[kind], code)
    for axis in abilities.get(EV_ABS, ()):
        fcntl.ioctl(device, UI_ABS_SETUP, struct.pack("H6i", axis, 0, 0, AXIS_END, 0, 0, 0))
    fcntl.ioctl(device, UI_DEV_SETUP, struct.pack("4H80sI", BUS_VIRTUAL, VENDOR, product, VERSION, name, 0))
    fcntl.ioctl(device, UI_DEV_CREATE)
    return device


def report(device, *events):
    events += ((EV_SYN, SYN_REPORT, 0),)
    os.write(device, b"".join(struct.pack("llHHi", 0, 0, *event) for event in events))


def move_to(x, y):
    # The kernel passes over a place that the device has told before, though another mouse may have moved on since.
    for shift in 1, 0:
        report(pointer, (EV_ABS, ABS_X, x ^ shift), (EV_ABS, ABS_Y, y ^ shift))


def press(code, down, x, y):
    move_to(x, y)
    report(pointer, (EV_KEY, code, down))


# Nobody could stop it once the program that started it has crashed.
PR_SET_PDEATHSIG = 1
ctypes.CDLL(None).prctl(PR_SET_PDEATHSIG, signal.SIGKILL)

ops = json.load(sys.stdin)
try:
    keyboard = create(b"Brennic AI virtual keyboard", 0x0105, {EV_KEY: KEYS})
    pointer = create(
        b"Brennic AI virtual pointer",
        0x0104,
        {EV_KEY: BUTTONS, EV_REL: (REL_HWHEEL, REL_WHEEL), EV_ABS: (ABS_X, ABS_Y)},
    )
except OSError as error:
    print(f"uinput: {error}", file=sys.stderr)
    sys.exit(NO_DEVICES)

PLAYERS = {
    "k": lambda code, down: report(keyboard, (EV_KEY, code, down)),
    "b": press,
    "a": move_to,
    "w": lambda notches: report(pointer, (EV_REL, REL_WHEEL, notches)),
    "s": lambda ms: time.sleep(ms / 1000),
}

try:
    time.sleep(TO_APPEAR)
    for op, *values in ops:
        PLAYERS[op](*values)
finally:
    time.sleep(TO_BE_READ)
    for device in (keyboard, pointer):
        with contextlib.suppress(OSError):
            fcntl.ioctl(device, UI_DEV_DESTROY)
            os.close(device)
