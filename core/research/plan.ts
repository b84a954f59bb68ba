/** The plan is made by a model, and put to the person before anything is researched. */

import { errorText } from '../../common/errors.ts'
import { uid } from '../../common/ids.ts'
import { isRecord } from '../../common/records.ts'
import type { ResearchPlan } from '../../common/research.ts'
import { cutLine } from '../../common/text.ts'
import { callLadder } from '../models/ladder.ts'
import { jsonOf } from '../models/read-reply.ts'
import { PoorReply } from '../models/whole-reply.ts'
import { assertNotStopped } from '../studies/run.ts'
import { KIND, type LiveResearch, type ResearchRuns } from './run.ts'
import { planPrompt } from './tasks.ts'

const MAX_TOKENS = 8000
const DEPTH_LENGTH = 30
/** For each list of a plan: how many entries, and how long each may be. */
const LIMITS = {
  questions: { most: 12, length: 300 },
  sourceTypes: { most: 6, length: 60 },
  exclude: { most: 10, length: 120 },
}

const planOf = (questions: string[]): ResearchPlan => ({
  questions,
  sourceTypes: ['web'],
  exclude: [],
  depth: 'standard',
})

/** A plan as somebody wrote it, made sound; nothing where it has no question. */
export function readPlan(value: unknown): ResearchPlan | undefined {
  if (!isRecord(value)) return
  const plan = planOf([])
  for (const field of ['questions', 'sourceTypes', 'exclude'] as const) {
    const { most, length } = LIMITS[field]
    const list = value[field]
    if (!Array.isArray(list)) continue
    plan[field] = list
      // Models also give a question as a record, with their reasons beside it.
      .map((entry) => cutLine(isRecord(entry) ? entry.question : entry, length))
      .filter(Boolean)
      .slice(0, most)
  }
  plan.depth = cutLine(value.depth, DEPTH_LENGTH) || plan.depth
  return plan.questions.length ? plan : undefined
}

export async function doPlan(runs: ResearchRuns, run: LiveResearch): Promise<void> {
  runs.enter(run, 'planning')
  let hasAnswered = false
  const read = (reply: string) => {
    hasAnswered = true
    return jsonOf(reply)
  }
  const request = {
    prompt: planPrompt(run),
    kind: KIND,
    maxTokens: MAX_TOKENS,
    reasoningEffort: 'medium',
    read,
  } as const
  const reply = await callLadder<unknown>(runs.app, run, request).catch((error) => {
    assertNotStopped(run)
    // The researchers would ask the same models.
    if (!hasAnswered && !(error instanceof PoorReply) && !run.cp.plan)
      throw new Error(`No model answers: ${errorText(error)}`)
  })
  // The person may have written a plan meanwhile.
  run.cp.plan ??= readPlan(reply) ?? planOf([run.goal])
}

const planSummaryText = ({ questions, sourceTypes, exclude, depth }: ResearchPlan): string =>
  [
    'Deep research plan',
    'Questions:',
    ...questions.map((question, index) => `${index + 1}. ${question}`),
    `Source types: ${sourceTypes.join(', ')}`,
    `Exclude: ${exclude.join(', ') || 'none'}`,
    `Depth: ${depth}`,
  ].join('\n')

/** Asks whatever the approval policy says, and anew after a restart. */
export async function approvePlan(runs: ResearchRuns, run: LiveResearch): Promise<void> {
  const { cp, chatId, owner, signal } = run
  assertNotStopped(run)
  cp.approvalId = uid('ap_')
  runs.enter(run, 'awaiting approval')
  const answer = await runs.app.approvals.request({
    id: cp.approvalId,
    tool: 'deep_research_plan',
    risk: 'agents',
    args: { researchId: run.id, plan: cp.plan },
    summary: planSummaryText(cp.plan!),
    labels: { allow: 'Approve', deny: 'Cancel' },
    ctx: { chatId, owner, ...(!chatId && { via: 'the Research Library' }) },
    signal,
  })
  delete cp.approvalId
  // A quit takes the question back, which is no answer of the person's.
  assertNotStopped(run)
  cp.approved = answer === 'allow'
  runs.save(run)
}

/** New questions, a line each, or a whole new plan. Either answers an open approval with yes. */
export function editDeepResearchPlan(
  runs: ResearchRuns,
  run: LiveResearch,
  edit: { text?: string; plan?: unknown },
): void {
  const { cp } = run
  const lines = (edit.text ?? '')
    .split('\n')
    .map((line) => line.replace(/^\s*\d+[.)](?!\d)/, '').trim())
    .filter(Boolean)
  const questions = lines.slice(0, LIMITS.questions.most)
  const plan = readPlan(edit.plan) ?? (questions.length && { ...(cp.plan ?? planOf([])), questions })
  if (!plan) return
  const { approvalId } = cp
  cp.plan = plan
  // Noted here, too: just after a restart nobody is waiting for the answer yet.
  if (approvalId) Object.assign(cp, { approved: true, approvalId: undefined })
  runs.publish(run)
  if (approvalId) runs.app.approvals.resolve(approvalId, 'allow')
}
