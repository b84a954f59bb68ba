import type { App } from '../../common/app.ts'
import { type CheckResult, type DiagnosticsRun, redact, summarizeCounts } from '../../common/diagnostics.ts'
import { errorText } from '../../common/errors.ts'
import type { ModelInfo } from '../../common/models/models.ts'
import { cutEnd } from '../../common/text.ts'
import { unlessStopped } from '../../common/time.ts'
import { config } from '../config.ts'
import { fetchCatalog } from '../models/catalog.ts'
import { hideSecrets } from '../system/hide-secrets.ts'
import { type Check, fail, type Outcome, type RunContext, skip, thenAgain } from './check.ts'
import { CHECKS } from './checks.ts'
import { saveRun } from './history.ts'

/** A service may answer with a whole page. */
const MAX_MESSAGE = 1000

const ONLY_ON_HOST = skip(
  "Skipped: this runs only on the host PC, never on someone else's.",
  'Open this check in the desktop app on your own PC.',
)

interface RunOptions {
  /** Sends one short message to the default model. Nothing else calls a model. */
  includeModelPing?: boolean
  owner?: string | null
}

/** Runs every check at once and keeps the run. No check can make it fail, or hold it beyond its own time. */
export async function runDiagnostics(
  app: App,
  { includeModelPing = false, owner = null }: RunOptions = {},
): Promise<DiagnosticsRun> {
  let listed: Promise<ModelInfo[]> | undefined
  const routerModels = () => (listed ??= fetchCatalog())
  const context = { app, owner, scoped: !!(app.tenant || owner), includeModelPing, routerModels }
  const checks = await Promise.all(CHECKS.map((check) => executeCheck(check, context)))
  const run = { at: Date.now(), owner, includeModelPing, counts: summarizeCounts(checks), checks }
  saveRun(app, run)
  return run
}

async function executeCheck(check: Check, context: RunContext): Promise<CheckResult> {
  const { id, group, label } = check
  const began = performance.now()
  const outcome = context.scoped && check.hostOnly ? ONLY_ON_HOST : await outcomeInTime(check, context)
  // Cut last: half a secret would not be found.
  const clean = (text = '') => cutEnd(redact(hideSecrets(context.app, text)), MAX_MESSAGE)
  return {
    id,
    group,
    label,
    status: outcome.status,
    ms: Math.round(performance.now() - began),
    message: clean(outcome.message),
    fix: clean(outcome.fix),
    settingsTab: outcome.settingsTab ?? check.settingsTab ?? null,
  }
}

async function outcomeInTime({ id, label, run }: Check, context: RunContext): Promise<Outcome> {
  const limit = id === 'model-ping' ? config.selfTest.ping : config.selfTest.check
  const signal = AbortSignal.timeout(limit)
  try {
    return await unlessStopped(Promise.try(run, { ...context, signal }), signal)
  } catch (error) {
    const reason = signal.aborted
      ? `${label} took longer than ${Math.round(limit / 1000)} s`
      : errorText(error)
    return fail(`Check failed: ${reason}`, thenAgain('Try the fix for this check'))
  }
}
