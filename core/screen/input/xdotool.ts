/**
 * Input on X11. The server keeps a key down when whoever pressed it is gone, so Stop never kills an xdotool: each
 * does very little, and the next is not started.
 */
import { errorText } from '../../../common/text.ts'
import { sleep } from '../../../common/time.ts'
import { childEnv, findProgram, runProgram } from '../../system/platform.ts'
import { durationOf, type InputStep, PAUSES, PC_INPUT_LIMITS, releasesOf, TOO_LONG } from './plan.ts'
import type { Limits } from './script-result.ts'
import { borrowSpareKeys, type SpareKeys } from './spare-keys.ts'

const BUTTONS = { left: '1', middle: '2', right: '3' }
const WHEEL = { up: '4', down: '5', pause: '20' }
const PATIENCE = 5000

/** After a character that the US layout lacks: programs have to read the changed keyboard for it. */
const FOREIGN_PAUSE = 100
/** What one is reckoned to take, with the start of its xdotool. */
const FOREIGN_MS = 150
const FOREIGN = /[^ -~\t\r\n]/gu
/** What one xdotool types. */
const PIECE = /[ -~\t]{1,40}|[^\r]/gu

export async function playWithXdotool(steps: InputStep[], { signal, timeoutMs }: Limits): Promise<void> {
  if (!process.env.DISPLAY || !findProgram(['xdotool']))
    throw new Error(
      'keyboard and mouse input needs /dev/uinput (run installer-linux/prereqs.sh, then sign out and in) or xdotool on X11',
    )
  const foreign = steps.flatMap((step) => (step.op === 'text' && step.text.match(FOREIGN)) || [])
  if (durationOf(steps) + foreign.length * FOREIGN_MS > PC_INPUT_LIMITS.MAX_TOTAL_MS)
    throw new Error(`nothing was sent: ${TOO_LONG}`)

  await using spare = foreign.length ? await borrowSpareKeys() : undefined
  const over = AbortSignal.any([signal, AbortSignal.timeout(timeoutMs)])
  const held: InputStep[] = []
  try {
    for (const step of steps.flatMap(inPieces)) {
      over.throwIfAborted()
      if ('down' in step && step.down) held.push(step)
      await play(step, over, spare)
      // A plan lets go of the last one first.
      if ('down' in step && !step.down) held.pop()
    }
  } catch (error) {
    for (const release of releasesOf(held)) await play(release).catch(() => {})
    throw new Error(signal.aborted ? 'Stopped' : over.aborted ? 'timed out' : errorText(error))
  }
}

function inPieces(step: InputStep): InputStep[] {
  if (step.op !== 'text') return [step]
  return Array.from(step.text.matchAll(PIECE), ([text]) => ({ op: 'text', text }))
}

function play(step: InputStep, signal?: AbortSignal, spare?: SpareKeys): Promise<void> {
  switch (step.op) {
    case 'key':
      return xdotool([step.down ? 'keydown' : 'keyup', step.key.keysym])
    case 'button':
      return xdotool([step.down ? 'mousedown' : 'mouseup', BUTTONS[step.button]])
    case 'text':
      return type(step.text, spare)
    case 'move':
      return xdotool(['mousemove', `${step.px}`, `${step.py}`])
    case 'scroll': {
      const repeat = ['--repeat', `${Math.abs(step.amount)}`, '--delay', WHEEL.pause]
      return xdotool(['click', ...repeat, step.amount > 0 ? WHEEL.up : WHEEL.down])
    }
    case 'wait':
      return sleep(step.ms, signal)
  }
}

async function type(piece: string, spare?: SpareKeys): Promise<void> {
  if (piece === '\n') return xdotool(['key', 'Return'])
  const isForeign = !!piece.match(FOREIGN)
  const key = isForeign && (await spare?.keyFor(piece))
  if (key) return xdotool(['key', '--delay', `${FOREIGN_PAUSE}`, `${key}`])
  // The text may be a password, and other programs see every command line.
  return xdotool(['type', '--delay', `${isForeign ? FOREIGN_PAUSE : PAUSES.character}`, '--file', '-'], piece)
}

async function xdotool(args: string[], input?: string): Promise<void> {
  // It reads text in the encoding of its locale.
  const env = childEnv({ LC_ALL: 'C.UTF-8' })
  const { code, err, killed } = await runProgram('xdotool', args, { input, env, timeoutMs: PATIENCE })
  if (code !== 0) throw new Error(killed || err.trim() || `xdotool exited with ${code}`)
}
