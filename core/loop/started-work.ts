/** An order starts once in an answer: small models give it again in their next steps, whatever came of it. */
import type { CompletionResult } from '../../common/models/models.ts'
import type { ToolDefinition } from '../../common/tools.ts'
import { readArguments } from './tool-arguments.ts'
import type { ToolOutcome } from './tool-step.ts'

const BEFORE =
  'You made this very call before in this answer, and nothing was started again. What it gave then:\n'

type Call = CompletionResult['toolCalls'][number]

/** What the earlier steps of an answer have started, by the call. */
export type StartedWork = Map<string, ToolOutcome>

/** What the model gets in place of a second start. */
export function startedBefore(
  started: StartedWork,
  call: Call,
  tools: ToolDefinition[],
): ToolOutcome | undefined {
  const outcome = started.get(keyOf(call, tools))
  return outcome && { ...outcome, id: call.id, text: BEFORE + outcome.text, images: [], sources: [] }
}

/** Only once a step has ended: equal calls of one step are as many orders. */
export function noteStarted(
  started: StartedWork,
  calls: Call[],
  outcomes: ToolOutcome[],
  tools: ToolDefinition[],
): void {
  for (const [i, call] of calls.entries()) {
    const work = tools.find(({ name }) => name === call.name)?.work
    const key = keyOf(call, tools)
    if (outcomes[i].status !== 'done') continue
    // What was ended may be wanted anew.
    if (work === 'ends') started.clear()
    if (work === 'starts' && !started.has(key)) started.set(key, outcomes[i])
  }
}

function keyOf(call: Call, tools: ToolDefinition[]): string {
  const tool = tools.find(({ name }) => name === call.name)
  return JSON.stringify([call.name, Object.entries(readArguments(call, tool).shown).sort()])
}
