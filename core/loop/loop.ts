import type { CitationSource } from '../../common/chats/citations.ts'
import type { ComingRetry } from '../../common/chats/messages.ts'
import type { ModelMessage, ReasoningEffort, Shortfall, Usage } from '../../common/models/models.ts'
import type { RecoveryCard } from '../../common/recovery.ts'
import type { Sink } from '../../common/tools.ts'
import { finishInBrowser } from '../browser/callers.ts'
import { type NextRequest, nextRequest } from '../context/request.ts'
import type { Talk } from '../context/talk.ts'
import type { CompleteOptions } from '../models/complete.ts'
import { putAsText } from '../models/files-as-text.ts'
import { ownNote } from '../models/origins.ts'
import { noUsage } from '../models/usage.ts'
import { keepsOrder } from './call-order.ts'
import { inText, isOwnStep, isQuoted, quotable } from './quoted-calls.ts'
import { watchForRepetition } from './repetition.ts'
import { runTools } from './run-tools.ts'
import { type StartedWork, startedBefore } from './started-work.ts'
import { strangersIn } from './strangers.ts'
import { streamInto } from './stream-parts.ts'
import { STOPPED } from './tool-step.ts'

const MAX_STEPS = 40

const WRAP_UP =
  'You have used the maximum number of tool steps. Without calling tools, summarize what you found and what is left.'

const SAME_AGAIN =
  'You have made the very same call several times, and its result is the same each time. Do not repeat it: take another way, or answer with what you know.'
const WRAP_UP_SAME =
  'You keep making the same call with the same result. Without calling tools, say what you found and what is left.'

const BROKEN_OFF = 'The answer broke off before this step had ended.'

export interface LoopOptions extends Talk {
  sink: Sink
  /** The sources of earlier runs; new ones are added to this very list. */
  sources?: CitationSource[]
  signal: AbortSignal
  /** By the answer that this one goes on with. */
  started?: StartedWork
  /** 40 when absent. */
  maxSteps?: number
  reasoningEffort?: ReasoningEffort
  /** The person chose that effort. */
  isEffortChosen?: boolean
  /** Gives each new note of the person to a running agent once. */
  steering?(): string | null | undefined | Promise<string | null | undefined>
  /** Waited for before and after each model call, so that thousands of runs leave room for everybody else. */
  takeTurn?(): Promise<void>
}

interface LoopResult {
  text: string
  usage: Usage
  /** `max_steps` when the steps ran out, or were the same for ever. */
  finishReason: string | null
  shortfall?: Shortfall
  sources: CitationSource[]
}

/** Lets a model work with tools, step after step, until it answers without calling one. */
export async function runLoop(options: LoopOptions): Promise<LoopResult> {
  const result = await workOn(options)
  await finishInBrowser(options.app, options.ctx)
  return result
}

async function workOn(options: LoopOptions): Promise<LoopResult> {
  const { ref, messages, sink, signal, maxSteps = MAX_STEPS, sources = [] } = options
  const usage: Usage = { ...noUsage(), steps: 0 }
  let lastText = ''
  let wrapUp = WRAP_UP
  const repetitionIn = watchForRepetition()
  const { started = new Map() } = options

  for (let step = 0; step < maxSteps; step++) {
    await options.takeTurn?.()
    const news = await steeringNote(options)
    if (news) messages.push(news)
    if (signal.aborted) throw new Error('Stopped')

    const startedAt = Date.now()
    const { answer, offered } = await ask(options, usage)
    addUsage(usage, answer.usage)
    try {
      sink.recordModelCall?.({ ref, startedAt, endedAt: Date.now(), usage: answer.usage, step })
    } catch {}
    sink.setUsage?.(usage)
    lastText = answer.content || lastText
    await options.takeTurn?.()

    if (!answer.toolCalls.length) {
      const note = await steeringNote(options)
      if (!note) {
        const { content: text, finishReason, shortfall } = answer
        return { text, usage, finishReason, shortfall, sources }
      }
      if (answer.content) messages.push({ role: 'assistant', content: answer.content })
      messages.push(note)
      continue
    }
    // A tool that was left out of the request is run all the same.
    const tools = [...new Set([...offered, ...options.tools])]
    const { length } = messages
    const calledAt = Date.now()
    const outcomes = await runTools({ ...options, tools }, answer, sources, started)
    const read = strangersIn(outcomes, { app: options.app, tools })
    // Whoever goes on with this talk has read it, too.
    const { ctx } = options
    if (read.length) ctx.strangers = { names: [...(ctx.strangers?.names ?? []), ...read], isNew: true }
    const repetition = repetitionIn({
      calls: answer.toolCalls,
      results: messages.slice(length + 1),
      changes: answer.toolCalls.some(
        (call) => keepsOrder(call, tools) && !startedBefore(started, call, tools),
      ),
      calledAt,
    })
    if (repetition === 'told') messages.push(ownNote(SAME_AGAIN))
    if (repetition === 'ended') {
      wrapUp = WRAP_UP_SAME
      break
    }
  }

  messages.push(ownNote(wrapUp))
  // A local server has read the definitions, and would have to read all that stands behind them again.
  let { answer } = await ask(options, usage, { withTools: ref.provider === 'local' })
  addUsage(usage, answer.usage)
  // Small models go on calling: without tools they can only answer.
  if (answer.toolCalls.length) {
    answer = (await ask(options, usage, { withTools: false })).answer
    addUsage(usage, answer.usage)
  }
  sink.setUsage?.(usage)
  // Who writes one more call in place of words has said nothing.
  const shortfall = answer.toolCalls.length ? 'empty' : answer.shortfall
  return { text: answer.content || lastText, usage, finishReason: 'max_steps', shortfall, sources }
}

/** Sends the next request, and a shorter one when the server says that it was too long. */
async function ask(options: LoopOptions, usage: Usage, { withTools = true } = {}) {
  const { app, ref, sink, signal, reasoningEffort, isEffortChosen, ctx } = options
  let request: NextRequest
  const make = async () => {
    request = await nextRequest(options, app.models.window(options.info))
    return { messages: request.messages, tools: withTools ? request.tools : undefined }
  }
  const answer = await streamAnswer(options, {
    ...(await make()),
    ref,
    reasoningEffort,
    isEffortChosen,
    signal,
    meta: { ...ctx },
    onStopped(stopped) {
      addUsage(usage, stopped)
      sink.setUsage?.(usage)
    },
    onRetry: (card: RecoveryCard) => sink.announceRetry?.(comingRetry(card)),
    async remake() {
      options.info = await app.models.info(ref)
      await putAsText(options.info, options.messages)
      return make()
    },
  })
  return { answer, offered: request!.offered }
}

async function streamAnswer(
  { app, ref, ctx, sink, signal, tools, messages }: LoopOptions,
  call: CompleteOptions,
) {
  const { tools: offered = [] } = call
  const names = [...offered.map((tool) => tool.function.name), ...tools.map(({ name }) => name)]
  // A model that was given no tools writes about them at most. To sum up it gets none, and may call on all the same.
  const callable = call.tools?.length === 0 ? [] : [...new Set(names)]
  const { close, endText, onRestart, ...callbacks } = streamInto(sink, callable)
  // Nobody reads along with an agent, and it outlasts a connection that is lost. The person loses no answer to agents.
  const all = { ...callbacks, [ctx.isAgent ? 'onRestart' : 'onOutOfRoom']: onRestart }
  try {
    const answer = await app.models.complete({ ...call, callbacks: all })
    const { words, calls, text } = endText()
    // Some servers read the calls out of a text, and send it all the same.
    const toolCalls = answer.toolCalls.length ? answer.toolCalls : calls
    const isFromText = calls.length > 0 || ref.provider === 'local'
    const given = quotable(messages, toolCalls, { tools, ctx })
    const repeats = isFromText && isQuoted(calls.length ? words : answer.content, toolCalls, given)
    if (repeats && !toolCalls.every((one) => isOwnStep(one, { app, ctx }))) {
      // What a server has taken out of the text is put back.
      const taken = calls.length ? '' : `\n\n${toolCalls.map(inText).join('\n')}`
      callbacks.onText(text + taken)
      close({ status: 'done' })
      return { ...answer, content: answer.content + taken, toolCalls: [] }
    }
    close({ status: 'done' })
    return calls.length ? { ...answer, content: words, toolCalls } : answer
  } catch (error) {
    close({ status: 'error', result: signal.aborted ? STOPPED : BROKEN_OFF })
    throw error
  }
}

async function steeringNote({ steering }: LoopOptions): Promise<ModelMessage | undefined> {
  try {
    const note = await steering?.()
    if (note) return ownNote(`Steering note from the user (mid-run): ${note}`)
  } catch {}
}

const comingRetry = ({ headline, said, retryAfterMs, attempt, attempts }: RecoveryCard): ComingRetry => ({
  headline,
  said,
  at: Date.now() + retryAfterMs,
  attempt: attempt + 1,
  attempts,
})

/** Adds what one call has used, or a whole run. */
export function addUsage(total: Usage, more: Usage): void {
  total.prompt += more.prompt
  total.completion += more.completion
  total.reasoning += more.reasoning
  total.cost += more.cost || 0
  total.steps = (total.steps ?? 0) + (more.steps ?? 1)
  total.tps = more.tps || total.tps
  total.durationMs += more.durationMs || 0
  total.ttftMs ??= more.ttftMs
}
