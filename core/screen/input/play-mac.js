// JavaScript for Automation: plays the steps of a plan as hardware events. mac.ts adds the call.
ObjC.import('CoreGraphics')
ObjC.import('ApplicationServices')

const HID_TAP = 0
const MOUSE_MOVED = 5
const CLICK_STATE = 1
const IN_LINES = 1
const MAX_TITLES = 20
/** By key code: Control, Shift, Option, Command. */
const MASKS = { 59: 0x40000, 56: 0x20000, 58: 0x80000, 55: 0x100000 }
const BUTTONS = {
  left: { number: 0, press: 1, release: 2 },
  right: { number: 1, press: 3, release: 4 },
  middle: { number: 2, press: 25, release: 26 },
}

const systemEvents = Application('System Events')
const post = (event) => $.CGEventPost(HID_TAP, event)
/** The modifiers that are down. */
let flags = 0

const PLAYERS = {
  key({ key, down }) {
    const mask = MASKS[key.mac] || 0
    flags = down ? flags | mask : flags & ~mask
    const event = $.CGEventCreateKeyboardEvent(null, key.mac, down)
    $.CGEventSetFlags(event, flags)
    post(event)
  },
  button({ button, down, click, x, y }) {
    const { number, press, release } = BUTTONS[button]
    const event = $.CGEventCreateMouseEvent(null, down ? press : release, { x, y }, number)
    $.CGEventSetIntegerValueField(event, CLICK_STATE, click)
    post(event)
  },
  text: ({ text }) => systemEvents.keystroke(text),
  move: ({ x, y }) => post($.CGEventCreateMouseEvent(null, MOUSE_MOVED, { x, y }, BUTTONS.left.number)),
  scroll: ({ amount }) =>
    post(
      $.CGEventCreateScrollWheelEvent2
        ? $.CGEventCreateScrollWheelEvent2(null, IN_LINES, 1, amount, 0, 0)
        : $.CGEventCreateScrollWheelEvent(null, IN_LINES, 1, amount),
    ),
  wait: ({ ms }) => delay(ms / 1000),
}

// biome-ignore lint/correctness/noUnusedVariables: called below the end of this file
function play({ window, steps, log }, afterRaising, nameOne) {
  // Without the permission macOS drops every event and says nothing.
  if (!$.AXIsProcessTrusted()) throw new Error('Brennic AI is not allowed to send keys and clicks.')
  const raised = []
  if (window) {
    const windows = visibleWindows()
    const wanted = window.toLowerCase()
    const called = windows.filter(({ title }) => title.toLowerCase() === wanted)
    const fitting = called.length
      ? called
      : windows.filter(({ title }) => title.toLowerCase().includes(wanted))
    if (!fitting.length) return `No window matched '${window}'. Visible windows: ${titlesOf(windows)}`
    if (fitting.length > 1) return `Several windows match '${window}': ${titlesOf(fitting)}. ${nameOne}`
    const [found] = fitting
    found.program.frontmost = true
    quietly(() => found.program.windows[found.index].actions.byName('AXRaise').perform())
    raised.push(`Brought '${found.title}' to the front`)
    PLAYERS.wait({ ms: afterRaising })
  }
  for (const step of steps) PLAYERS[step.op](step)
  return [...raised, ...log, `Foreground window: ${quietly(foregroundTitle) || ''}`].join('\n')
}

const titlesOf = (windows) =>
  windows
    .slice(0, MAX_TITLES)
    .map(({ title }) => title)
    .join(' | ')

function visibleWindows() {
  return systemEvents.applicationProcesses
    .whose({ visible: true })()
    .flatMap((program) =>
      (quietly(() => program.windows.name()) || []).map((title, index) => ({ program, title, index })),
    )
    .filter(({ title }) => title)
}

function foregroundTitle() {
  const [program] = systemEvents.applicationProcesses.whose({ frontmost: true })()
  return quietly(() => program.windows.name()[0]) || program.name()
}

function quietly(ask) {
  try {
    return ask()
  } catch {}
}
