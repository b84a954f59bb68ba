/** An order starts once in an answer: small models give it again in their next steps, whatever came of it. */
import type { ToolPart } from '../../common/chats/messages.ts'
import type { CompletionResult } from '../../common/models/models.ts'
import type { ToolDefinition } from '../../common/tools.ts'
import { keepsOrder } from './call-order.ts'
import { readArguments } from './tool-arguments.ts'
import type { ToolOutcome } from './tool-step.ts'

const BEFORE =
  'You made this very call before in this answer, and nothing was started again. What it gave then:\n'
const CUT_OFF = 'It had started when the app ended. Its reports stand above, or come into this chat.'

type Call = CompletionResult['toolCalls'][number]

/** What the earlier steps of an answer have started: the call, and what the model got for it. */
export type StartedWork = Map<string, string>

/** What the model gets in place of a second start. */
export function startedBefore(
  started: StartedWork,
  call: Call,
  tools: ToolDefinition[],
): ToolOutcome | undefined {
  const text = started.get(keyOf(call, tools))
  if (text === undefined) return
  return { id: call.id, name: call.name, status: 'done', text: BEFORE + text, images: [], sources: [] }
}

/** Only once a step has ended: equal calls of one step are as many orders. */
export function noteStarted(
  started: StartedWork,
  calls: Call[],
  outcomes: Pick<ToolOutcome, 'status' | 'text'>[],
  tools: ToolDefinition[],
): void {
  for (const [i, call] of calls.entries()) {
    const { status, text } = outcomes[i]
    const work = tools.find(({ name }) => name === call.name)?.work
    const key = keyOf(call, tools)
    if (status !== 'done') continue
    // What was ended may be wanted anew, and another look at what was changed.
    if (work === 'ends' || (!work && keepsOrder(call, tools))) started.clear()
    if (work === 'starts' && !started.has(key)) started.set(key, text)
  }
}

/** What an answer had started that a restart cut off, for the one that goes on with it. */
export function startedIn(
  steps: ToolPart[],
  tools: ToolDefinition[],
  isAtWork: (step: ToolPart) => boolean,
): StartedWork {
  const started: StartedWork = new Map()
  for (const step of steps) {
    const { id, name, args, status, endedAt, result = '' } = step
    const isCutOff = !endedAt && isAtWork(step)
    if (!isCutOff && status !== 'done') continue
    const outcome = { status: 'done', text: isCutOff ? CUT_OFF : result } as const
    noteStarted(started, [{ id, name, args: JSON.stringify(args) }], [outcome], tools)
  }
  return started
}

function keyOf(call: Call, tools: ToolDefinition[]): string {
  const tool = tools.find(({ name }) => name === call.name)
  return JSON.stringify([call.name, Object.entries(readArguments(call, tool).shown).sort()])
}
