import { errorText } from '../../../common/errors.ts'
import { asText } from '../../../common/text.ts'
import { IS_MAC, IS_WIN } from '../../system/platform.ts'
import { enumerateDesktopElements } from '../controls/listing.ts'
import { resolveElementActions } from '../controls/resolve.ts'
import type { Screen } from '../screen.ts'
import { type Action, INPUT_TIME, type InputCall, numberIn } from './actions.ts'
import { assertStillThere, keepFront } from './front-window.ts'
import { playOnLinux } from './linux.ts'
import { playOnMac } from './mac.ts'
import type { Clipboard } from './paste.ts'
import { personPauses } from './person-pause.ts'
import { buildInputPlan, durationOf, type InputPlan } from './plan.ts'
import type { Limits } from './script-result.ts'
import { playOnWindows } from './windows.ts'

/** Whatever is still being sent ends this much earlier, so that the model hears how it went. */
const TIME_TO_END = 10_000
/** For starting the programs that send it. */
const TIME_TO_START = 5000
const MAX_ERROR = 2000

/** The program's own windows. Their buttons are the person's alone: one of them allows what a model asks for. */
const OWN_TITLES = ['brennic ai quick ask', 'brennic inline']
const OWN_WINDOW =
  'the window of Brennic AI came to the front, where nothing may be typed or clicked. Look at the screen before you go on'
const PERSON_AT_WORK =
  'Not done: the person is typing just now, and your text would mix with theirs. Try again later'

const play: (plan: InputPlan, limits: Limits, clipboard: Clipboard) => Promise<string> = IS_WIN
  ? playOnWindows
  : IS_MAC
    ? playOnMac
    : playOnLinux

/** Presses, types and clicks, and tells what was done. Nothing is sent unless all of it can be. */
export function sendInput(screen: Screen, call: InputCall, stop: AbortSignal): Promise<string> {
  const deadline = Date.now() + INPUT_TIME - TIME_TO_END
  const usesPointer = call.actions.some(
    (action) => ['click', 'move', 'scroll'].includes(asText(action.type)) || numberIn(action) !== undefined,
  )
  const wanted = call.window.trim().toLowerCase()
  if (wanted && OWN_TITLES.some((title) => title.startsWith(wanted)))
    return Promise.resolve('Not done: nothing may be typed or clicked in the windows of Brennic AI')
  const over = AbortSignal.any([stop, screen.quitting.signal])
  const work = (ownWindow: AbortSignal) => send(screen, call, deadline, over, ownWindow)
  return screen.keyboard.run(async () => {
    // Before our windows step aside: the person may be typing in one of them.
    if (!(await personPauses(screen, over))) return PERSON_AT_WORK
    return screen.behindWindows(work, { usesPointer, stop: over })
  })
}

async function send(
  screen: Screen,
  call: InputCall,
  deadline: number,
  over: AbortSignal,
  ownWindow: AbortSignal,
): Promise<string> {
  const signal = AbortSignal.any([over, ownWindow])
  const hasNumbers = call.actions.some((action) => numberIn(action) !== undefined)
  const hasPlaces = call.actions.some(({ type }) => type === 'click' || type === 'move')
  if (hasPlaces && !hasNumbers) await screen.findDisplays()

  let plan: InputPlan
  const { caller = '' } = call
  try {
    if (!call.window) await assertStillThere(screen, caller)
    if (hasPlaces && !hasNumbers) await screen.assertSameDisplays()
    const actions = hasNumbers ? await withPlaces(screen, call, signal) : call.actions
    plan = buildInputPlan({ ...call, actions }, screen.lastScreens)
  } catch (error) {
    return `Not done: ${errorText(error)}`
  }
  const timeoutMs = deadline - Date.now()
  if (durationOf(plan.steps) + TIME_TO_START > timeoutMs)
    return 'Not done: the keyboard and mouse were busy with another call; look at the screen and try again'
  try {
    if (signal.aborted) throw new Error('Stopped')
    const done = await play(plan, { signal, timeoutMs }, screen.app.bridge)
    await keepFront(screen, caller, plan.steps)
    return done
  } catch (error) {
    const why = ownWindow.aborted ? OWN_WINDOW : errorText(error)
    return `Input failed: ${why.slice(0, MAX_ERROR)}`
  } finally {
    screen.lastInput = Date.now()
  }
}

async function withPlaces(screen: Screen, call: InputCall, signal: AbortSignal): Promise<Action[]> {
  if (!screen.app.store.settings.numberDesktopControls)
    throw new Error(
      'Numbered desktop controls are off (Settings > Personalize). Use x/y pixel input instead.',
    )
  await screen.findDisplays().catch(() => {})
  const { controls } = await enumerateDesktopElements(call.window, screen.lastScreens, signal)
  return resolveElementActions(call.actions, controls, screen)
}
