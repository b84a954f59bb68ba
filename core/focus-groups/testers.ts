/** Every persona goes to work as an agent, and comes back with a report. */
import type { Agent } from '../../common/agents/agent.ts'
import { cutLine, oneLine } from '../../common/text.ts'
import { BROWSING } from '../agents/tool-lists.ts'
import { markdownOf } from '../models/read-reply.ts'
import { assertNotStopped } from '../studies/run.ts'
import { type StageSpec, stage } from '../studies/stage.ts'
import { testerUrl } from './addresses.ts'
import type { FocusGroupPersona, FocusGroupRun, FocusGroups, LiveFocusGroup, TesterReport } from './run.ts'
import { loginOf, testerTask } from './tester-task.ts'

/** Steps beyond the allowance, so that a tester who counts badly still gets to write. */
const SPARE_STEPS = 20
/** Up to here an answer is too short to be a report. */
export const TOO_SHORT = 300
const REASON_LENGTH = 200
const TITLE = 'testers'

export const WITHOUT_TOOLS = { allow: [], maxSteps: 2 }

export async function runTesters(runs: FocusGroups, run: LiveFocusGroup): Promise<(TesterReport | null)[]> {
  const { cp } = run
  const reports = await stage(runs, run, {
    title: TITLE,
    specs: cp.personas!.map((tester, position) => specOf(run, tester, position)),
    accept: reportOf,
    onUnfinished(position, { error, status, result }) {
      const reasons = (cp.stages[TITLE].failed ??= {})
      const ending = status === 'done' ? 'its answer is no report' : status
      reasons[position] = oneLine(error ?? '') || `${ending}: ${cutLine(result, REASON_LENGTH)}`
    },
  })
  assertNotStopped(run)
  return reports.map((report) => report ?? null)
}

function specOf(run: FocusGroupRun, tester: FocusGroupPersona, position: number): StageSpec {
  const spec = {
    name: `FG ${position + 1}: ${tester.role}`,
    task: testerTask(run, tester, position),
    attachments: run.cp.attachments,
  }
  if (!run.url) return { ...spec, ...WITHOUT_TOOLS }
  const allow = loginOf(run, tester) ? [...BROWSING, 'browser_fill_secret'] : BROWSING
  return { ...spec, tools: ['browser'], allow, maxSteps: run.maxSteps + SPARE_STEPS }
}

function reportOf(result: string, { id, model, parts, startedAt, endedAt }: Agent): TesterReport | undefined {
  const text = markdownOf(result.trim())
  if (text.length <= TOO_SHORT || !text.includes('##')) return
  const steps = parts.filter((part) => part.type === 'tool')
  return {
    text,
    agentId: id,
    model: model.id,
    steps: steps.length,
    failed: steps.filter(({ status }) => status === 'error').length,
    secs: startedAt && endedAt ? Math.round((endedAt - startedAt) / 1000) : null,
  }
}

export type Tester = ReturnType<typeof testersOf>[number]

/** All that is known of each tester once they have finished. `failure` tells why there is no report. */
export const testersOf = (run: FocusGroupRun) =>
  run.cp.personas!.map((tester, position) => ({
    ...tester,
    n: position + 1,
    address: testerUrl(run, position),
    login: loginOf(run, tester),
    report: run.cp.reports![position],
    failure: run.cp.stages[TITLE]?.failed?.[position] ?? 'no report',
  }))
