import { asText } from '../../../common/text.ts'
import type { Tool, ToolArgs } from '../../../common/tools.ts'
import type { DesktopElement } from '../../screen/controls/elements.ts'
import { type Action, actionsOf, INPUT_TIME, numberIn } from '../../screen/input/actions.ts'
import type { Screen } from '../../screen/screen.ts'
import { IS_MAC, IS_WIN } from '../../system/platform.ts'
import { fields, text, whole } from '../arguments.ts'

const OPENINGS = {
  windows:
    'Press keys, type text, click, move the mouse or scroll on this PC, like a person would. Works in apps and games: keys are sent as hardware scan codes. ',
  mac: 'Press keys, type text, click, move the mouse or scroll on this Mac, like a person would. Works in apps and games: keys go in as hardware (HID) events. Win means the Command key here (Cmd works too), Alt is Option. ',
  linux:
    'Press keys, type text, click, move the mouse or scroll on this PC, like a person would. Works in apps and games: keys and clicks come from a virtual keyboard and mouse (uinput), like real hardware. ',
}
const USE =
  'Give "window" to bring it to the front first. Click and move x/y are pixels in the latest screenshot_screen image of "screen" (default 1); take a screenshot first, and another after to check the result. Click and type actions may instead carry an "element" number from pc_snapshot: the target is re-checked and its centre is used, until a stale element asks for a new snapshot. Action types: key (key: Enter, Escape, Tab, Space, Up, Down, Left, Right, F1-F12, A-Z, 0-9, or a combo like "Alt+F4"; hold_ms optional), text (text), click (x, y, button left/right/middle, double), move (x, y), scroll (amount, positive = up), wait (ms, up to 15000). Up to 80 actions and 60 s per call.'

const ACTION = fields(['type'], {
  type: { type: 'string', enum: ['key', 'text', 'click', 'move', 'scroll', 'wait'] },
  key: { type: 'string' },
  hold_ms: { type: 'integer' },
  text: { type: 'string' },
  x: { type: 'number' },
  y: { type: 'number' },
  screen: { type: 'integer' },
  button: { type: 'string', enum: ['left', 'right', 'middle'] },
  double: { type: 'boolean' },
  element: whole(
    'Numbered control from pc_snapshot (click/type only; resolved to its centre, no x/y needed)',
  ),
  ref: whole('Alias for element'),
  amount: { type: 'integer' },
  ms: { type: 'integer' },
})

export const inputTool: Tool = {
  name: 'pc_input',
  risk: 'exec',
  timeoutMs: INPUT_TIME,
  description: OPENINGS[IS_WIN ? 'windows' : IS_MAC ? 'mac' : 'linux'] + USE,
  parameters: fields(['actions'], {
    window: text(
      'Part of the title of the window to bring to the front first, e.g. "Rocket League" (optional).',
    ),
    screen: whole('Which screen the x/y refer to, 1 = first (as listed by screenshot_screen). Default 1.'),
    actions: { type: 'array', description: 'Steps to do in order.', items: ACTION },
  }),
  label: ({ window }) => `Input${window ? ` in ${asText(window)}` : ''}`,

  summary(args, ctx) {
    const screen = ctx?.app.screen
    const phrases = actionsOf(args.actions).map((action) => phraseOf(action, screen?.lastSnapshot ?? []))
    const window = windowOf(args, screen)
    return `${window && `In the window "${window}": `}${phrases.join(', ')}`
  },

  async run(args, { app, signal, agentId, chatId }) {
    const { sendInput } = await import('../../screen/input/send.ts')
    const call = {
      window: windowOf(args, app.screen),
      screen: args.screen,
      actions: actionsOf(args.actions),
      caller: agentId ?? chatId ?? undefined,
    }
    return sendInput(app.screen, call, signal)
  },
}

/** A number means a control of the window that was listed, though another with the same controls may be in front. */
function windowOf({ window, actions }: ToolArgs, screen?: Screen): string {
  const hasNumbers = actionsOf(actions).some((action) => numberIn(action) !== undefined)
  return asText(window) || (hasNumbers && screen?.lastSnapshotWindow) || ''
}

function clickOf({ button, double }: Action): string {
  if (double === true) return 'double-click'
  return button === 'right' || button === 'middle' ? `${button}-click` : 'click'
}

/** The person sees all that would be typed: in a terminal it is a command. */
function phraseOf(action: Action, snapshot: DesktopElement[]): string {
  const ref = numberIn(action)
  const name = ref && snapshot[ref - 1]?.name
  const control = ref === undefined ? '' : `control ${ref}${name ? ` ${JSON.stringify(name)}` : ''}`
  switch (action.type) {
    case 'key':
      return `press ${asText(action.key)}`
    case 'text':
      return `type ${JSON.stringify(asText(action.text))}${control && ` into ${control}`}`
    case 'click':
      return `${clickOf(action)} ${control || `${asText(action.x)},${asText(action.y)}`}`
    case 'wait':
      return `wait ${asText(action.ms ?? 0)} ms`
    default:
      return asText(action.type) || '?'
  }
}
