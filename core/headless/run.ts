import { isAbsolute, join } from 'node:path'
import type { Agent } from '../../common/agents/agent.ts'
import type { App } from '../../common/app.ts'
import { errorText } from '../../common/errors.ts'
import { toModelRef } from '../../common/models/model-ref.ts'
import type { Swarm } from '../agents/spawn.ts'
import { readingTools } from '../agents/tool-lists.ts'
import { type Progress, SWARM_WAIT_MS } from '../agents/wait.ts'
import { modelLadder } from '../models/ladder.ts'
import { EXPORT_FOLDER, type HeadlessSummary, type Outcome, prepareOutput, writeOutput } from './output.ts'
import { applySecrets, type SecretValues } from './secrets.ts'
import { type HeadlessSpec, normalizeSpec, SpecError } from './spec.ts'

/**
 * Nothing ever waits for a person: what may run does, and what would still ask is declined. A run that was cut off
 * stays so, since its results would go nowhere.
 */
const UNATTENDED = { autoApprove: true, headless: true, noResume: true }
const WIND_DOWN_MS = 10_000

interface HeadlessOptions {
  /** The output folder, absolute. */
  out: string
  progress?: Progress
  signal?: AbortSignal
  secretValues?: SecretValues
}

interface Run extends HeadlessOptions, Outcome {
  signal: AbortSignal
  /** Stopping this swarm, in the panel or from the tray, stops the whole run. */
  endWith(swarm: Swarm): void
}

/**
 * Runs a swarm to its end and writes its results into a folder. Fails only with a `SpecError`, or when that
 * folder cannot be written; every other failure stands in the summary.
 */
export async function runHeadlessSwarm(
  app: App,
  rawSpec: unknown,
  options: HeadlessOptions,
): Promise<HeadlessSummary> {
  const spec = normalizeSpec(rawSpec)
  if (!isAbsolute(options.out)) throw new SpecError('--out must be an absolute folder.')
  const relative = spec.context_paths.find((path) => !isAbsolute(path))
  if (relative) throw new SpecError(`context path "${relative}" must be absolute.`)

  const stopper = new AbortController()
  using watches = new DisposableStack()
  const run: Run = {
    ...options,
    spec,
    startedAt: Date.now(),
    swarmId: null,
    assignments: [],
    ladder: [],
    signal: AbortSignal.any([stopper.signal, ...(options.signal ? [options.signal] : [])]),
    endWith: ({ swarmId }) => watches.use(app.agents.whenStopped(swarmId, () => stopper.abort())),
  }
  await prepareOutput(run.out)
  try {
    await applySecrets(app, spec, run.secretValues ?? {})
    await launch(app, run)
    run.ladder = await modelLadder(app, modelOf(app, spec))
    await retryUnfinished(app, run)
    if (!run.assignments.some(isDone)) tellReason(run)
    if (spec.reconcile && run.assignments.some(isDone)) await merge(app, run)
  } catch (error) {
    if (error instanceof SpecError) throw error
    run.error = errorText(error)
  }
  if (run.signal.aborted) run.error ??= 'stopped'
  // Without this wait, the files of stopped agents would say that they still run.
  if (stopper.signal.aborted) await app.agents.wait(lastTries(run), WIND_DOWN_MS)

  const summary = await writeOutput(app, run)
  if (!spec.keep_agents) await removeAgents(app, run)
  return summary
}

const modelOf = ({ store }: App, { model }: HeadlessSpec) => toModelRef(model, store.settings.agentModel)

const lastTries = ({ assignments }: Run) => assignments.map((tries) => tries.at(-1)!.id)

const isDone = (tries: Agent[]) => tries.at(-1)!.status === 'done'

async function launch(app: App, run: Run): Promise<void> {
  const { spec, signal, progress } = run
  const { swarmId, agents } = await app.agents.launchSwarm({
    name: spec.swarm_name,
    goal: spec.goal,
    count: spec.count,
    items: spec.areas,
    template: spec.task_template,
    contextPaths: spec.context_paths,
    // Files of this PC may be read with or without context paths.
    ...readingTools(spec.tools, true),
    model: spec.model,
    maxSteps: spec.max_steps,
    reconcile: false,
    instructions: spec.reconcile_instructions,
    createdBy: 'headless',
    wait: true,
    onStarted: run.endWith,
    exportDir: join(run.out, EXPORT_FOLDER),
    agentExtra: UNATTENDED,
    signal,
    progress,
  })
  run.swarmId = swarmId
  run.assignments = agents.map((agent) => [agent])
}

/** The launch was the first try; every further rung of the ladder gets one wave. */
async function retryUnfinished(app: App, run: Run): Promise<void> {
  const { spec, ladder, signal, progress } = run
  for (let rung = 1; rung < ladder.length && !signal.aborted; rung++) {
    const pending = run.assignments.filter((tries) => !isDone(tries))
    if (!pending.length) return
    const { ref: model, label } = ladder[rung]
    progress?.(
      `Try ${rung + 1} of ${ladder.length} (${label}) for ${pending.length} agent(s) that did not finish`,
    )
    const wave = await app.agents.spawnSwarm({
      name: `${spec.swarm_name} (try ${rung + 1}, ${label})`,
      createdBy: 'headless',
      agents: pending.map(([{ name, task, tools, allow, maxSteps, attachments }]) => ({
        name,
        task,
        tools,
        allow,
        maxSteps,
        attachments,
        model,
        reasoningEffort: 'max',
        ...UNATTENDED,
      })),
    })
    run.endWith(wave)
    for (const [index, tries] of pending.entries()) tries.push(wave.agents[index])
    const ids = wave.agents.map(({ id }) => id)
    await app.agents.waitWithProgress(ids, SWARM_WAIT_MS, signal, progress)
  }
}

/** The summary only counts. */
function tellReason({ assignments, progress }: Run): void {
  const reasons = new Set(assignments.flat().flatMap(({ error }) => error ?? []))
  if (reasons.size) progress?.(`The agents could not work: ${[...reasons][0]}`)
}

async function merge(app: App, run: Run): Promise<void> {
  const { spec, ladder, signal, progress } = run
  const agentIds = lastTries(run)
  for (const [rung, { ref, label }] of ladder.entries()) {
    if (signal.aborted) return
    progress?.(`Merging ${agentIds.length} reports${rung ? ` (try ${rung + 1}, ${label})` : ''}`)
    try {
      const reconciler = await app.agents.reconcile({
        agentIds,
        instructions: spec.reconcile_instructions || spec.goal,
        createdBy: 'headless',
        model: rung ? ref : modelOf(app, spec),
        agentExtra: UNATTENDED,
        signal,
        progress,
      })
      run.reconciler = reconciler
      if (reconciler.status === 'done') return
      run.mergeError = reconciler.error || `merge ${reconciler.status}`
    } catch (error) {
      run.mergeError = errorText(error)
    }
  }
}

/** With those that merged, in groups or in vain. */
async function removeAgents(app: App, { assignments }: Run): Promise<void> {
  const swarms = new Set(assignments.flat().flatMap(({ swarmId }) => swarmId ?? []))
  // The results are written: an agent that stays is no failure of the run.
  await app.agents.removeAll(({ swarmId }) => swarms.has(swarmId ?? '')).catch(() => {})
}
