import type { CitationSource } from '../../common/chats/citations.ts'
import type { CompletionResult } from '../../common/models/models.ts'
import { lines } from '../../common/text.ts'
import { ownNote } from '../models/origins.ts'
import { CANNOT_SEE } from '../models/pictures.ts'
import { countsOn, keepsOrder } from './call-order.ts'
import { Questions } from './call-tool.ts'
import type { LoopOptions } from './loop.ts'
import { addSources, withSources } from './sources.ts'
import { noteStarted, type StartedWork, startedBefore } from './started-work.ts'
import { keptArguments } from './tool-arguments.ts'
import { runStep, type ToolOutcome } from './tool-step.ts'

/** Characters of a tool result that the model gets. */
const RESULT_BUDGET = 120_000
const LOCAL_RESULT_BUDGET = 12_000

type Call = CompletionResult['toolCalls'][number]

/**
 * Runs the calls of an answer, and appends them with their results and their sources in call order. `call-order.ts`
 * says which run at once.
 */
export async function runTools(
  options: LoopOptions,
  answer: CompletionResult,
  sources: CitationSource[],
  started: StartedWork = new Map(),
): Promise<ToolOutcome[]> {
  const { app, ref, info, helper, messages, tools, sink, signal } = options
  const ctx = { ...options.ctx, answeredAt: Date.now() }
  const { content, toolCalls } = answer
  const given = [...messages]
  const reasoningDetails =
    ref.provider === 'openrouter' && answer.reasoningDetails.length ? answer.reasoningDetails : undefined
  messages.push({
    role: 'assistant',
    content,
    tool_calls: toolCalls.map((call) => ({
      id: call.id,
      type: 'function',
      function: { name: call.name, arguments: keptArguments(call, tools) },
    })),
    ...(reasoningDetails && { reasoning_details: reasoningDetails }),
  })

  const budget = info.provider === 'local' ? LOCAL_RESULT_BUDGET : RESULT_BUDGET
  const inOrder = toolCalls.map((call) => keepsOrder(call, tools))
  const questions = new Questions()
  const runs: ReturnType<typeof runStep>[] = []
  /** Settles when it is a call's turn, and fails where that will not come. */
  const turnOf = async (call: Call, awaited: typeof runs) => {
    const ended = await Promise.allSettled(awaited)
    for (const [i, outcome] of ended.entries()) {
      const status = outcome.status === 'fulfilled' ? outcome.value.status : 'error'
      if (status === 'done' || !countsOn(call, toolCalls[i], status, tools)) continue
      const why = `"${toolCalls[i].name}" before it ${status === 'denied' ? 'was denied' : 'failed'}`
      throw new Error(`Not done, since ${why}. See how things are now before you go on.`)
    }
  }
  for (const [i, call] of toolCalls.entries()) {
    const before = startedBefore(started, call, tools)
    if (before) {
      runs.push(Promise.resolve(before))
      continue
    }
    // A call that keeps the order waits for all before it, any other up to the latest that does.
    const awaited = runs.slice(0, inOrder.lastIndexOf(true, i) + 1)
    const turn = turnOf(call, awaited)
    // A call that ends before its turn does not wait for it.
    turn.catch(() => {})
    runs.push(
      runStep({
        app,
        call,
        given,
        tools,
        ctx: { ...ctx, calledNext: toolCalls.slice(i + 1).map(({ name }) => name), resultRoom: budget },
        sink,
        signal,
        budget,
        turn,
        questions,
        alike: toolCalls.slice(i + 1).filter(({ name }) => name === call.name),
        reasoningDetails: i === 0 ? reasoningDetails : undefined,
      }),
    )
  }
  // A call that fails for good ends the run, but not while others still write into the answer.
  await Promise.allSettled(runs)
  const outcomes = await Promise.all(runs)
  noteStarted(started, toolCalls, outcomes, tools)

  const sees = info.vision || info.inputs?.includes('image')
  const canHelp = helper?.inputs.includes('image')
  const unseen = lines(
    CANNOT_SEE.fromTool,
    canHelp && `An agent with ${helper!.name} can look at it for you.`,
  )
  for (const { id, text, images, sources: candidates } of outcomes) {
    const result = lines(text, images.length > 0 && !sees && unseen)
    const content = withSources(result, addSources(sources, candidates))
    messages.push({ role: 'tool', tool_call_id: id, content })
  }
  const images = outcomes.flatMap((outcome) => outcome.images)
  if (images.length && sees) {
    messages.push(
      ownNote([
        { type: 'text', text: '[Images returned by the tool calls above]' },
        ...images.map((url) => ({ type: 'image_url' as const, image_url: { url } })),
      ]),
    )
  }
  return outcomes
}
