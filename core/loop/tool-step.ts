import type { App } from '../../common/app.ts'
import type { ToolPart } from '../../common/chats/messages.ts'
import { errorText } from '../../common/errors.ts'
import type { CompletionResult, ModelMessage } from '../../common/models/models.ts'
import { explainError, makeIdempotencyKey, type RecoveryCard } from '../../common/recovery.ts'
import { lines, truncate } from '../../common/text.ts'
import type {
  CallerContext,
  FailedCall,
  RiskName,
  Sink,
  ToolArgs,
  ToolDefinition,
  ToolResult,
} from '../../common/tools.ts'
import { shownPictures, UNSEEN_PICTURE } from '../uploads/pictures.ts'
import { callTool, type Questions } from './call-tool.ts'
import { TIME_LIMIT } from './in-time.ts'
import { isOwnStep, mayBeRepeated, quotable } from './quoted-calls.ts'
import { extractCandidates } from './sources.ts'
import { spilledText, spillToolResult } from './spill.ts'
import { isDownloaded } from './strangers.ts'
import { readArguments, riskOf } from './tool-arguments.ts'

/** Characters that a step keeps of a text that did not go into a file. */
const STEP_TEXT = 20_000
const BAD_ARGUMENTS_SHOWN = 300

const DENIED = 'The user denied this action. Do not retry it; ask the user or choose another approach.'
export const STOPPED = 'Stopped by the user.'

interface ToolCallOptions {
  app: App
  call: CompletionResult['toolCalls'][number]
  /** What the model was given: it may only repeat a call from there. */
  given?: ModelMessage[]
  tools: ToolDefinition[]
  ctx: CallerContext
  sink: Sink
  signal: AbortSignal
  /** Settles when the calls have ended that this one has to wait for, and fails where one that it counts on was not done. */
  turn?: Promise<unknown>
  questions?: Questions
  /** The later calls of the same tool in the same answer. */
  alike?: ToolCallOptions['call'][]
  /** Characters of the result that the model gets. */
  budget: number
  reasoningDetails?: unknown[]
}

/** What the model gets of a call, whatever became of it. */
export interface ToolOutcome extends Pick<ToolPart, 'id' | 'name' | 'label' | 'meta'> {
  status: Ending['status']
  text: string
  /** Data addresses. */
  images: string[]
  /** Citation candidates, not yet numbered. */
  sources: Record<string, unknown>[]
  recovery?: RecoveryCard
}

/** How a call ended. */
interface Ending {
  status: 'done' | 'error' | 'denied'
  text: string
  /** What the recovery card explains, when that is not the text. */
  reason?: string
  /** Data addresses, and the uploads that keep them. */
  images?: string[]
  uploads?: string[]
  meta?: ToolPart['meta']
  sources?: Record<string, unknown>[]
}

/** One call with its step on the screen. */
interface Step extends ToolCallOptions {
  /** The arguments as everybody but the tool sees them. */
  shown: ToolArgs
  label: string | undefined
  /** Undefined when there is no such tool. */
  risk: RiskName | undefined
  update(patch: Partial<ToolPart>): void
}

/** Runs one tool call of a model. It fails only when the tool's own label or risk rule does. */
export async function runStep(options: ToolCallOptions): Promise<ToolOutcome> {
  const { call, tools, sink, reasoningDetails } = options
  const tool = tools.find(({ name }) => name === call.name)
  const { args, shown: written } = readArguments(call, tool)
  const shown = args ? written : {}
  // The tool's rules come first: when one fails, no step is left behind that nobody ends.
  const label = tool?.label?.(shown)
  const risk = tool && riskOf(tool, shown)

  const index = sink.addPart({
    type: 'tool',
    id: call.id,
    name: call.name,
    ...(label !== undefined && { label }),
    args: written,
    status: 'pending',
    startedAt: Date.now(),
    ...(reasoningDetails && { reasoningDetails }),
  })
  const update = (patch: Partial<ToolPart>) => sink.updatePart(index, patch)
  const step: Step = { ...options, shown, label, risk, update }

  if (!tool) return end(step, { status: 'error', text: `Error: there is no tool named "${call.name}".` })
  if (!args) {
    const sent = tool.redactArgs ? '(hidden)' : call.args.slice(0, BAD_ARGUMENTS_SHOWN)
    return end(step, { status: 'error', text: `Error: the arguments were not valid JSON: ${sent}` })
  }
  return end(step, await run(step, tool, args))
}

/** Only the person's own Deny may be explained as one. */
function whyDenied({ ctx, signal }: ToolCallOptions): string | undefined {
  if (ctx.headless) return 'This run could not ask for approval.'
  if (signal.aborted) return STOPPED
}

async function run(step: Step, tool: ToolDefinition, args: ToolArgs): Promise<Ending> {
  const { app, call, given = [], ctx, signal, risk, turn, questions, alike = [], update } = step
  const { timeoutMs = TIME_LIMIT } = tool
  const denied = (): Ending => ({ status: 'denied', text: DENIED, reason: whyDenied(step) })
  let isWaiting = true
  let isAsking = false
  try {
    const result = await callTool(app, tool, args, ctx, {
      signal,
      timeoutMs,
      turn,
      questions,
      next: alike.map((one) => readArguments(one, tool)).flatMap(({ args, shown }) => (args ? shown : [])),
      mayBeRepeated: mayBeRepeated(call, tool, quotable(given, [call], step)) && !isOwnStep(call, step),
      onAsking(approvalId) {
        isAsking = true
        update({ status: 'awaiting_approval', risk, approvalId })
      },
      onAllowed() {
        isAsking = false
        update({ status: 'pending' })
      },
      onStart: () => update({ status: 'running' }),
      progress(progress) {
        if (isWaiting) update({ progress })
      },
    })
    return result ? await outcomeOf(step, tool, result) : denied()
  } catch (error) {
    if (isAsking && signal.aborted) return denied()
    if (signal.aborted) return { status: 'error', text: lines(STOPPED, tool.goesOn), reason: STOPPED }
    const reason = `Error: ${errorText(error)}`
    return { status: 'error', text: lines(reason, (error as FailedCall).shows), reason }
  } finally {
    isWaiting = false
  }
}

async function outcomeOf(
  { app, ctx, shown }: Step,
  tool: ToolDefinition,
  result: ToolResult,
): Promise<Ending> {
  const { text = '', images = [] } = result
  const isStrangers = isDownloaded(app, tool, shown)
  const meta = { ...result.meta, ...(isStrangers && { isStrangers }) }
  const uploads = await Promise.all(images.map((image) => app.saveImage(image, `${tool.name}.png`, ctx)))
  const shownOf = await Promise.all(uploads.map(({ id }) => shownPictures(app.store, id)))
  const seen = shownOf.flat()
  const captured = `${seen.length} image(s) captured; they are attached for you to look at.`
  const said = text || (seen.length ? captured : uploads.length ? '' : '(no output)')
  return {
    status: 'done',
    text: lines(said, shownOf.some(({ length }) => !length) && UNSEEN_PICTURE),
    images: seen,
    uploads: uploads.map(({ id }) => id),
    ...(Object.keys(meta).length && { meta }),
    sources: extractCandidates(tool.name, text, shown, meta),
  }
}

/** Writes the outcome into the step, and hands the model its share. */
async function end(step: Step, ending: Ending): Promise<ToolOutcome> {
  const { app, call, label, ctx, budget, update } = step
  const { id, name } = call
  const { status, text, images = [], uploads, meta, sources = [] } = ending
  const spilled =
    status === 'done' ? await spillToolResult(app, call.id, text, ctx).catch(() => {}) : undefined
  const recovery = status === 'done' ? undefined : explain(step, ending)
  update({
    status,
    result: spilled ? spilledText(spilled) : truncate(text, STEP_TEXT),
    ...(spilled && {
      resultPreview: spilled.preview,
      resultFile: spilled.file,
      resultFullLength: spilled.fullLength,
    }),
    endedAt: Date.now(),
    ...(uploads?.length && { images: uploads }),
    ...((meta || recovery) && { meta: { ...meta, ...(recovery && { recovery }) } }),
    ...(sources.length && { sources }),
  })
  return { id, name, label, meta, status, text: truncate(text, budget), images, sources, recovery }
}

function explain(step: Step, { status, text, reason = text }: Ending): RecoveryCard | undefined {
  const { app, call, shown, risk } = step
  try {
    const recovery = explainError({
      message: reason,
      tool: call.name,
      risk,
      context: { partId: call.id, ...(status === 'denied' && { workSaved: true }) },
    })
    recovery.idempotencyKey = makeIdempotencyKey(`${call.id}:${call.name}:${JSON.stringify(shown)}`)
    app.events.emit('recovery.explained', { recovery, tool: call.name, partId: call.id })
    return recovery
  } catch (error) {
    console.error('A failed step could not be explained:', error)
  }
}
