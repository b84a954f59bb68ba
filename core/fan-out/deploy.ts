import { type Agent, isWorking } from '../../common/agents/agent.ts'
import { DEFAULT_MODEL } from '../../common/models/default-model.ts'
import { LONG_WAIT_MS } from '../agents/wait.ts'
import { callLadder } from '../models/ladder.ts'
import { assertNotStopped } from '../studies/run.ts'
import { finishedHead, postLastNote, postNote } from './notes.ts'
import { countPicks, outputFile } from './output.ts'
import { type FanOuts, KIND, type LiveFanOut } from './run.ts'
import { deployPlanPrompt, deployTask } from './tasks.ts'

const PLAN_TOKENS = 4000
/** Up to here a reply is no plan. */
const TOO_SHORT = 20
const DEPLOY_STEPS = 80

/** Nothing is deployed until the person allows it, and then once. Names the last stage when they do not. */
export async function deploy(runs: FanOuts, run: LiveFanOut): Promise<string | undefined> {
  const { name, cp } = run
  if (!cp.decision) await askPerson(runs, run)
  if (cp.decision !== 'allow') {
    const text = `Deploy for "${name}" was not approved, so nothing was deployed. The results are still in ${cp.dir}.`
    await postLastNote(runs, run, text)
    return 'deploy denied'
  }

  if (!cp.deployAgentId) startAgent(runs, run)
  const { agents } = runs.app
  const agent = agents.get(cp.deployAgentId!)
  while (agent && isWorking(agent)) {
    await agents.wait([agent.id], LONG_WAIT_MS, run.signal)
    assertNotStopped(run)
  }
  await postLastNote(runs, run, outcomeOf(name, agent))
}

async function askPerson(runs: FanOuts, run: LiveFanOut): Promise<void> {
  const { app } = runs
  const { name, cp } = run
  runs.enter(run, 'waiting for approval')
  if (cp.plan) {
    const text = `Fan out "${name}" is still waiting for your approval to deploy (Brennic AI restarted in between). Plan:\n${cp.plan}`
    await postNote(app, run, text)
  } else await showPlan(runs, run)

  // Asked directly: neither the policy nor the trusted tools have a say, so the card does not offer to trust.
  const decision = await app.approvals.request({
    tool: 'fan_out_deploy',
    risk: 'deploy',
    args: { fanOut: name, results: outputFile(run, 'results.json') },
    summary: `${name}: deploy\n\n${cp.plan}`,
    labels: { allow: 'Allow', deny: 'Deny' },
    ctx: { chatId: run.chatId },
    signal: run.signal,
  })
  assertNotStopped(run)
  cp.decision = decision
  runs.save(run)
}

/** The plan is kept only once its note is posted, for that note also brings the report. */
async function showPlan(runs: FanOuts, run: LiveFanOut): Promise<void> {
  const plan = await callLadder(runs.app, run, {
    prompt: deployPlanPrompt(run),
    kind: KIND,
    maxTokens: PLAN_TOKENS,
    reasoningEffort: 'medium',
    read: (reply) => (reply.length > TOO_SHORT ? reply : undefined),
  }).catch(() => {
    assertNotStopped(run)
    return `Deploy: ${run.deploy}\nUses ${countPicks(run)} items from ${outputFile(run, 'results.json')}.`
  })
  const paragraphs = [
    finishedHead(run),
    `**Deploy plan (waiting for your approval):**\n${plan}`,
    'Click **Allow** on the approval card to deploy, or **Deny** to stop here. Nothing is deployed until you allow it.',
    run.cp.report,
  ]
  await postNote(runs.app, run, paragraphs.join('\n\n'))
  assertNotStopped(run)
  run.cp.plan = plan
  runs.save(run)
}

function startAgent(runs: FanOuts, run: LiveFanOut): void {
  runs.enter(run, 'deploying')
  const { id } = runs.app.agents.spawn({
    name: `Deploy: ${run.name}`,
    task: deployTask(run),
    model: DEFAULT_MODEL,
    reasoningEffort: 'max',
    tools: run.deployTools,
    maxSteps: DEPLOY_STEPS,
    parentChatId: run.chatId,
    createdBy: 'assistant',
    staged: true,
    // After a kill between its save and the run's, this finds the agent again.
    outboxId: run.id,
  })
  run.cp.deployAgentId = id
  runs.save(run)
}

function outcomeOf(name: string, agent: Agent | undefined): string {
  if (!agent) {
    return `The deploy agent for "${name}" finished while Brennic AI was restarting; its report is in the Agents panel.`
  }
  const end = agent.status === 'done' ? 'finished' : `ended (${agent.status})`
  return `**Deploy for "${name}" ${end}.**\n\n${agent.result || agent.error || '(no report)'}`
}
