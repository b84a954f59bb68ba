/** Every model call of a tournament: straight down the ladder, without tools. */
import { createHash } from 'node:crypto'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { errorText } from '../../common/errors.ts'
import type { FileKind } from '../../common/files.ts'
import { Limiter } from '../../common/limits.ts'
import type { ContentPart, ModelMessage, ModelRef, Shortfall } from '../../common/models/models.ts'
import { config } from '../config.ts'
import { type LadderRung, walkLadder } from '../models/ladder.ts'
import { withFormat } from '../studies/response-format.ts'
import { assertNotStopped } from '../studies/run.ts'
import { hideSecrets } from '../system/hide-secrets.ts'
import { attachmentParts, readerWith } from '../uploads/attachments.ts'
import { KIND, type LiveTournament, type TournamentRun, type Tournaments } from './run.ts'

/** Beyond these, judges do without the attachments. */
const JUDGE_ATTACH_CHARS = 300_000
const JUDGE_ATTACH_BYTES = 10 * 1024 * 1024
const MEDIA: FileKind[] = ['image', 'pdf', 'audio', 'video']

/**
 * A local server works its requests off in turn. With hundreds in its line, most would run out of time there,
 * and the person's own chat would stand behind them all.
 */
const LOCAL_AT_ONCE = 8

/** A run, and what its calls share until its pipeline ends. */
export interface Contest {
  runs: Tournaments
  run: LiveTournament
  /** The attachments as each model takes them. */
  parts: Map<string, Promise<ContentPart[]>>
  /** Calls begin one in each turn of the event loop: there may be thousands at once. */
  starts: Limiter
  localCalls: Limiter
}

export const newContest = (runs: Tournaments, run: LiveTournament): Contest => ({
  runs,
  run,
  parts: new Map(),
  starts: new Limiter(1),
  localCalls: new Limiter(LOCAL_AT_ONCE),
})

export const ownTurn = ({ starts }: Contest): Promise<void> => starts.run(() => nextTurn())

interface Request {
  system?: string
  user: string
  /** The run's attachments go along. */
  withFiles: boolean
  temperature: number
  format?: object
  seed?: number
}

export interface Reply {
  content: string
  shortfall?: Shortfall
  /** The label of the rung that gave the reply. */
  model: string
  ms: number
}

/** The first usable reply, or the last failure when no rung gave one. Fails only when the run is stopped. */
export async function callModel(
  contest: Contest,
  request: Request,
  isUsable: (reply: Reply) => boolean = () => true,
): Promise<Reply | { failure: string }> {
  const { runs, run, localCalls } = contest
  await ownTurn(contest)
  try {
    return await walkLadder(run, async (rung) => {
      const offered = rung.ref.provider === 'openrouter' ? request.format : undefined
      const ask = () =>
        withFormat(run.cp, offered, (format) => complete(contest, rung, { ...request, format }))
      const reply = await (rung.ref.provider === 'local' ? localCalls.run(ask) : ask())
      return isUsable(reply) ? reply : undefined
    })
  } catch (error) {
    assertNotStopped(run)
    return { failure: hideSecrets(runs.app, errorText(error)) }
  }
}

async function complete(contest: Contest, { ref, label }: LadderRung, request: Request): Promise<Reply> {
  const { runs, run } = contest
  const { temperature, seed, format } = request
  assertNotStopped(run)
  const messages = await messagesFor(contest, ref, request)
  const startedAt = Date.now()
  const late = AbortSignal.timeout(config.tournamentCall)
  let hasWaited = false
  try {
    const { content, shortfall, usage } = await runs.app.models.complete({
      ref,
      messages,
      reasoningEffort: 'max',
      extraBody: { temperature, seed, response_format: format },
      meta: { chatId: run.chatId, agentId: run.id, swarmId: run.id, kind: KIND },
      signal: AbortSignal.any([run.signal, late]),
      onRetry({ said }) {
        hasWaited = true
        run.onWait?.(said)
      },
    })
    run.cp.usage.calls++
    for (const figure of ['prompt', 'completion', 'reasoning', 'cost'] as const)
      run.cp.usage[figure] += usage[figure]
    return { content, shortfall, model: label, ms: Date.now() - startedAt }
  } catch (error) {
    throw late.aborted ? new Error(`${label} did not finish in time`) : error
  } finally {
    if (hasWaited) run.onWait?.()
  }
}

async function messagesFor(contest: Contest, ref: ModelRef, request: Request): Promise<ModelMessage[]> {
  const { system, user, withFiles } = request
  const { attachments } = contest.run.cp
  const text = `[Attached: ${attachments.map(({ name }) => name).join('; ')}]\n\n${user}`
  const parts = withFiles && attachments.length && (await partsFor(contest, ref))
  const question: ModelMessage = { role: 'user', content: parts ? [...parts, { type: 'text', text }] : user }
  return system ? [{ role: 'system', content: system }, question] : [question]
}

function partsFor({ runs: { app }, run, parts }: Contest, ref: ModelRef): Promise<ContentPart[]> {
  const build = async () => {
    const info = readerWith(await app.models.info(ref), [])
    const files = run.cp.attachments.map((file) => app.store.fileMeta(file.id) ?? file)
    return (await Promise.all(files.map((file) => attachmentParts(app.store, file, info)))).flat()
  }
  const key = `${ref.provider}:${ref.id}`
  if (!parts.has(key)) parts.set(key, build())
  return parts.get(key)!
}

export function judgeSeesFiles({ cp: { attachments } }: TournamentRun): boolean {
  let chars = 0
  let bytes = 0
  for (const file of attachments) {
    if (MEDIA.includes(file.kind)) bytes += file.size
    else chars += file.chars ?? file.size
  }
  return attachments.length > 0 && chars <= JUDGE_ATTACH_CHARS && bytes <= JUDGE_ATTACH_BYTES
}

/** In place of a random number: the same again after a restart. */
export const hashInt = (...place: (string | number)[]): number =>
  createHash('sha1').update(place.join(':')).digest().readUInt32BE()
