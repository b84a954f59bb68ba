/** Typed text meets helpful programs: they complete its words, and indent what is indented already. */
import { sleep } from '../../../common/time.ts'
import type { Bridge } from '../../bridge.ts'
import { activeProgram } from '../linux-windows.ts'
import { assertInFront, type Target } from './front-window.ts'
import { buildInputPlan, type InputStep } from './plan.ts'

export type Clipboard = Pick<Bridge, 'clipboardRead' | 'clipboardWrite' | 'clipboardKeep'>
type Play = (steps: InputStep[]) => Promise<string | undefined>

const INDENTED = /\n[ \t]+\S/
/**
 * Where a program would complete, at the next key, what stands in the line. It completes no mere numbers, and
 * fields for those take no space.
 */
const WORD_AT_END = /(?=[\n\t])(?<=[\p{L}\p{N}])(?<=\p{L}[^\n\t]*)/gu
const TAKES_COMPLETION = /^(Return|Tab|Up|Down)$/
/** A space ends the word, and goes again. */
const END_OF_WORD = ' \b'

const TERMINAL = /term|konsole|tilix|alacritty|kitty|ptyxis|kgx|console/i
const WRITER = /-writer$/i
/** Programs that know no key for the clipboard, or ask about text of several lines. */
const WITHOUT_PASTE = /^(u?xterm|urxvt|st|xfce4-terminal)\.|-calc$|gnumeric/i
/** Milliseconds for the program in front to fetch what it pastes. */
const TO_BE_FETCHED = 600

const NOT_PASTED = 'The text was not typed there.'

/** Plays the steps so that every text stands there as it was written. */
export async function playAsWritten(
  steps: InputStep[],
  clipboard: Clipboard,
  target: Target,
  play: Play,
): Promise<string | undefined> {
  const indented = steps.findIndex((step) => step.op === 'text' && INDENTED.test(step.text))
  const program = indented < 0 ? undefined : await activeProgram()
  // Under Wayland nobody tells which program it is, and so which keys paste.
  if (!program || WITHOUT_PASTE.test(program)) return play(endWords(steps))

  const { text } = steps[indented] as { text: string }
  const isTerminal = TERMINAL.test(program)
  // Terminals wait for a Return of one's own, and Writer leaves out a last one that is pasted.
  const breaks = isTerminal || WRITER.test(program) ? text.match(/\n*$/)![0] : ''
  const rest = steps.slice(indented + 1)
  if (breaks) rest.unshift({ op: 'text', text: breaks })
  if (indented) await play(endWords(steps.slice(0, indented)))
  const body = text.slice(0, text.length - breaks.length)
  await assertInFront(target, NOT_PASTED)
  const warning = await paste(body, isTerminal ? 'Ctrl+Shift+V' : 'Ctrl+V', clipboard, target, play)
  return rest.length ? playAsWritten(rest, clipboard, target, play) : warning
}

async function paste(text: string, key: string, clipboard: Clipboard, target: Target, play: Play) {
  const giveBack = await keepClipboard(clipboard)
  await clipboard.clipboardWrite(text)
  try {
    await assertInFront(target, NOT_PASTED)
    const warning = await play(buildInputPlan({ window: '', actions: [{ type: 'key', key }] }, []).steps)
    await sleep(TO_BE_FETCHED)
    return warning
  } finally {
    // The person may have copied something meanwhile.
    if ((await clipboard.clipboardRead()) === text) await giveBack()
  }
}

/** What it returns puts back all that is copied now. */
export const keepClipboard = async (clipboard: Clipboard) =>
  (await clipboard.clipboardKeep?.()) ?? (await keepText(clipboard))

async function keepText({ clipboardRead, clipboardWrite }: Clipboard) {
  const text = await clipboardRead()
  return () => clipboardWrite(text)
}

/** Ends words before keys that would take the completion which a program offers for them. */
const endWords = (steps: InputStep[]): InputStep[] =>
  steps.map((step, index) => {
    if (step.op !== 'text') return step
    const next = steps[index + 1]
    const mark = next?.op === 'key' && TAKES_COMPLETION.test(next.key.keysym) ? '\n' : ''
    const text = (step.text + mark).replace(WORD_AT_END, END_OF_WORD)
    return { ...step, text: text.slice(0, text.length - mark.length) }
  })
