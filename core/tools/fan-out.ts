import { asText, textOf } from '../../common/text.ts'
import type { Tool, ToolArgs, ToolContext } from '../../common/tools.ts'
import { assertSwarmSize } from '../agents/spawn.ts'
import { LENSES } from '../fan-out/council.ts'
import type { FanOutRun } from '../fan-out/run.ts'
import { modelLadder } from '../models/ladder.ts'
import { leadModel, waitNote } from '../studies/run.ts'
import { fields, ofGroup, TEXT_LIST, text, textsOf, whole } from './arguments.ts'
import { contextPathsOf, countArgument, newStudy, runTools } from './studies.ts'

const MAX_BRANCHES = 50
const DEPLOY_TOOLS = ['pc', 'web', 'cloudflare']

const fanOut: Tool = {
  name: 'fan_out',
  work: 'starts',
  risk: 'agents',
  timeoutMs: 120_000,
  description:
    'Fan out a big request: split the goal into branches, have prompt engineers write research prompts for each branch, fan them out to researcher agents (web search), let a council of 3 vote on the best items per branch, merge everything into one report, save it to Downloads, and then (only if deploy is given) show the user a summary of what deploying will do and wait for them to click Allow before deploying. Defaults: 10 branches x 30 prompt engineers x 100 researchers, best 25 per branch. Every agent that does not finish retries 3 times on Crouton and then on the next free model (free OpenRouter models, then the local model); paid models are never used. Runs survive Brennic AI restarts and updates. Returns right away with the plan; progress shows in the Agents panel, and the report is posted in this chat. Use it when the user says "fan out" or asks for this split, prompt, fan, council, merge, deploy pattern.',
  parameters: fields(['name', 'goal'], {
    name: text('Short name, e.g. "Acme trends"'),
    goal: text(
      'Everything the agents need to know, in full (they cannot see this chat): what to find or produce, for whom, and what good output looks like.',
    ),
    branches: {
      ...TEXT_LIST,
      description: 'Optional branch topics the user listed. Leave empty to let Crouton split the goal.',
    },
    branch_count: whole('How many branches when splitting automatically (default 10)'),
    engineers_per_branch: whole('Prompt engineers per branch (default 30)'),
    agents_per_branch: whole('Researcher agents per branch (default 100)'),
    best_per_branch: whole('How many items the council keeps per branch (default 25)'),
    item_fields: text(
      'Extra fields every item should have, e.g. "\\"platforms\\": [...], \\"hook\\": \\"...\\""',
    ),
    instructions: text('Extra rules for every researcher (scope, sources to prefer or avoid, tone)'),
    context_paths: {
      ...TEXT_LIST,
      description: 'Folders or files on this PC every researcher gets as context',
    },
    deploy: text(
      'Optional: what to do with the best results once the user approves, e.g. "load them into Zavoru Zozeva\'s D1 database and deploy the Worker". Leave empty to just report.',
    ),
    deploy_tools: {
      ...TEXT_LIST,
      description: 'Tool groups for the deploy agent (default pc, web, cloudflare)',
    },
  }),
  label: ({ name }) => `Fan out: ${asText(name)}`,
  async run(args, ctx) {
    const { app } = ctx
    if (app.store.leavesNoTrace(ctx.chatId)) {
      throw new Error('A fan out keeps its work on disk. Save this private chat to history first.')
    }
    const run = await newRun(args, ctx)
    // Now, and not when thousands of prompt engineers have worked for nothing.
    assertSwarmSize(countBranches(run) * run.agentsPerBranch)
    const { name: model } = leadModel(await modelLadder(app))
    app.fanOuts!.start(run)
    return { text: planOf(run, model), meta: { fanOutId: run.id } }
  },
}

async function newRun(args: ToolArgs, ctx: ToolContext): Promise<FanOutRun> {
  const size = (value: unknown, usual: number, most: number) =>
    countArgument(value, { usual, least: 1, most })
  const deployTools = textsOf(args.deploy_tools)
  const topics = textsOf(args.branches).filter((topic) => topic.trim())
  // Some models write here how many they want, and a hundred agents would look into "3".
  const isCount = topics.length === 1 && /^\d{1,2}$/.test(topics[0].trim())
  return {
    ...newStudy('fo_', args.name || 'Fan out', asText(args.goal) || asText(args.name), ctx),
    branches: isCount ? [] : topics.slice(0, MAX_BRANCHES),
    branchCount: size(isCount ? topics[0] : args.branch_count, 10, MAX_BRANCHES),
    engineers: size(args.engineers_per_branch, 30, 200),
    agentsPerBranch: size(args.agents_per_branch, 100, 1000),
    bestPerBranch: size(args.best_per_branch, 25, 200),
    itemFields: asText(args.item_fields),
    instructions: asText(args.instructions),
    contextPaths: await contextPathsOf(args.context_paths, ctx),
    deploy: textOf(args.deploy).trim(),
    deployTools: deployTools.length ? deployTools : DEPLOY_TOOLS,
  }
}

const countBranches = ({ branches, branchCount }: FanOutRun) => branches.length || branchCount

function planOf(run: FanOutRun, model: string): string {
  const { id, name, engineers, agentsPerBranch, bestPerBranch, deploy } = run
  const branches = countBranches(run)
  const total = branches * (engineers + agentsPerBranch + LENSES.length) + 1
  return [
    `Fan out "${name}" (${id}) is running. Plan:`,
    run.branches.length
      ? `1. Split: ${branches} branches as given.`
      : `1. Split: ${model} splits the goal into ${branches} branches.`,
    `2. Prompt: ${engineers} prompt engineers per branch write research prompts.`,
    `3. Fan: ${agentsPerBranch} researchers per branch (${branches * agentsPerBranch} in all) with web search.`,
    `4. Council: 3 members per branch vote; the best ${bestPerBranch} per branch are kept.`,
    '5. Merge: one report, saved to Downloads and posted in this chat.',
    deploy
      ? `6. Deploy: "${deploy}". When the results are ready, a summary of what deploying will do is shown and nothing is deployed until the user clicks Allow.`
      : '6. No deploy step; results are only reported.',
    `About ${total} agents, all on ${model} ($0). Any agent that doesn't finish retries 3 times, then moves to free fallback models; paid models are never used. If Brennic AI restarts, the run carries on where it left off. Tell the user this plan in plain words and that they can watch it in the Agents panel; do not wait for it.`,
  ].join('\n')
}

function statusLine(run: FanOutRun): string {
  const { id, name, stage, note, cp } = run
  const items = cp.items ? `, ${cp.items.flat().length} items` : ''
  return `- ${id} "${name}": ${stage}${waitNote(run)}${note ? ` (${note})` : ''}${items}${cp.dir ? `, saved in ${cp.dir}` : ''}`
}

/** For chats on the host only. */
export const fanOutTools = ofGroup('agents', [
  fanOut,
  ...runTools<FanOutRun>({
    name: 'fan_out',
    noun: 'fan out',
    runsOf: ({ fanOuts }) => fanOuts,
    status: 'Show the stage and progress of fan outs (running ones and recent ones), or one by id.',
    stop: 'Stop a running fan out and all of its agents.',
    describe: statusLine,
  }),
])
