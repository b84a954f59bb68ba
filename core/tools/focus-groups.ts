import { join, sep } from 'node:path'
import { hasEnded } from '../../common/studies.ts'
import { asText, countNoun, cutLine, lines } from '../../common/text.ts'
import type { Tool, ToolArgs, ToolContext } from '../../common/tools.ts'
import { hasOwnHosts, urlOf } from '../focus-groups/addresses.ts'
import { keepLogins, withoutPassword } from '../focus-groups/logins.ts'
import { folderName } from '../focus-groups/output.ts'
import { TASKS_LENGTH } from '../focus-groups/personas.ts'
import { DEFAULT_NAME, type FocusGroupRun, type LiveFocusGroup, reportCount } from '../focus-groups/run.ts'
import { type LadderRung, modelLadder } from '../models/ladder.ts'
import { leadModel, waitNote } from '../studies/run.ts'
import { ownUploads } from './agents/shared.ts'
import { fields, flag, listOf, ofGroup, TEXT_LIST, text, whole } from './arguments.ts'
import { contextPathsOf, countArgument, newStudy, restartLine, runTools } from './studies.ts'

const TESTERS = { usual: 25, least: 1, most: 500 }
const STEPS = { usual: 70, least: 5, most: 300 }
/** Characters; `step` is of the target in the label of the step. */
const LENGTH = { name: 60, audience: 600, instructions: 1500, step: 40 }

const focusGroup: Tool = {
  name: 'focus_group',
  work: 'starts',
  risk: 'agents',
  timeoutMs: 120_000,
  description:
    'Run a focus group of N Crouton testers (default 25), each a distinct person (role, age, education, years in the job, software skill, phone or laptop, accessibility needs; always with a voice-only user). They use the target and report back in a fixed format: persona; what I did; bugs with page, steps, expected, actual and severity 1-5; confusing, slow or hard to read; missing for my job; top 3 fixes; scores. For a URL every tester gets its own tab of the built-in browser and tests only that site; to files or a description of a product, document or idea they respond without a browser. A moderator merges the reports into deduplicated findings ranked by severity and by how many testers hit them, each marked "likely real" or "check first: may be an automation slip". Paid models are never used. Returns at once with the plan; the testers show in the Agents panel, and the report is posted in this chat and saved to Downloads. Never use real accounts, only test accounts the user gives.',
  parameters: fields(['target'], {
    name: text('A short name'),
    target: text(
      'The URL to test (a test copy, not a live site with real data), or a description of the product, document or idea to respond to, with its files as attachment_ids or context_paths',
    ),
    audience: text('Who the testers should be'),
    goal: text('What the focus group should find out'),
    count: whole('How many testers (default 25)'),
    personas: {
      ...TEXT_LIST,
      description: 'Optional personas the user described, one per tester; the planner writes the rest',
    },
    tasks: {
      ...TEXT_LIST,
      description: 'Optional tasks: one per tester, or a list spread across the testers',
    },
    logins: {
      type: 'array',
      description: 'Optional test accounts by role, never real ones',
      items: fields([], {
        role: { type: 'string' },
        username: { type: 'string' },
        vault: text('The vault name of the password'),
        password: text(
          'Or the password the user gave in this chat; it stays hidden for this run and is filled with browser_fill_secret',
        ),
      }),
    },
    per_tester_hosts: flag(
      'Local targets only (localhost or 127.0.0.1): every tester gets its own 127.0.0.N address so that sign-ins do not collide. The local server must listen on all loopback addresses.',
    ),
    max_steps: whole('About how many browser steps each tester may take (default 70)'),
    instructions: text('Extra rules for every tester'),
    attachment_ids: { ...TEXT_LIST, description: 'Upload ids (f_...) every tester gets' },
    context_paths: {
      ...TEXT_LIST,
      description: 'Folders or files on this PC, packed into one shared context for every tester',
    },
  }),
  label: ({ name, target }) => `Focus group: ${asText(name) || cutLine(target, LENGTH.step)}`,
  redactArgs: (args) => (args.logins ? { ...args, logins: listOf(args.logins).map(withoutPassword) } : args),
  async run(args, ctx) {
    const ladder = await modelLadder(ctx.app)
    const run = ctx.app.focusGroups!.start(await newRun(args, ctx))
    return { text: planOf(run, ladder), meta: { focusGroupId: run.id } }
  },
}

async function newRun(args: ToolArgs, ctx: ToolContext): Promise<FocusGroupRun> {
  const target = asText(args.target).trim()
  const attachments = await ownUploads(args.attachment_ids, ctx)
  const contextPaths = await contextPathsOf(args.context_paths, ctx)
  if (!target && !attachments.length && !contextPaths.length)
    throw new Error('Give a target: a URL to test, or files or a description to react to.')

  const url = urlOf(target)
  const name = cutLine(args.name, LENGTH.name) || cutLine(url ? new URL(url).host : target, LENGTH.name)
  const study = newStudy('fg_', name || DEFAULT_NAME, asText(args.goal).trim(), ctx)
  const personasIn = listOf(args.personas).filter((persona) => persona && asText(persona).trim())
  return {
    ...study,
    target,
    url,
    audience: cutLine(args.audience, LENGTH.audience),
    count: countArgument(args.count, { ...TESTERS, usual: personasIn.length || TESTERS.usual }),
    personasIn,
    tasksIn: listOf(args.tasks).flatMap((task) => cutLine(task, TASKS_LENGTH) || []),
    logins: keepLogins(ctx.app, study.id, listOf(args.logins)),
    perTesterHosts: args.per_tester_hosts === true,
    maxSteps: countArgument(args.max_steps, STEPS),
    instructions: cutLine(args.instructions, LENGTH.instructions),
    contextPaths,
    cp: { ...study.cp, attachments },
  }
}

function planOf(run: LiveFocusGroup, ladder: LadderRung[]): string {
  const { id, name, count, tasksIn } = run
  const { name: model } = leadModel(ladder)
  return lines(
    `Focus group "${name}" (${id}) is running. Plan:`,
    `1. Testers: ${count} ${model} testers, each a different person${whoTests(run, model)}${count > 1 ? ', always including a voice-only user' : ''}, with their own tasks${tasksIn.length ? ' (from the tasks given)' : ''}.`,
    `2. Testing: ${howTheyTest(run)}. Each writes a report in a fixed format: bugs with severity, confusing spots, missing features, top 3 fixes and scores.`,
    '3. Moderator: merges the reports into findings ranked by severity and by how many testers hit them, each marked "likely real" or "check first: may be an automation slip". Then the run waits some minutes for the user to keep or drop findings in the Agents panel; without a vote all are kept.',
    `The report is posted in this chat and saved to ${join('Downloads', folderName(run), sep)} with one file per tester. Everything runs on ${model} at no cost; testers that do not finish retry down the free ladder, never on paid models. The testers show in the Agents panel.`,
    restartLine(run),
    'Tell the user this plan in plain words; do not wait for it. focus_group_status shows progress and focus_group_stop cancels it.',
  )
}

function whoTests({ personasIn, count, audience }: FocusGroupRun, model: string): string {
  const described = Math.min(personasIn.length, count)
  if (!described) return audience && ` from ${audience}`
  return ` (${described} as described${described < count ? `, ${model} writes the rest` : ''})`
}

function howTheyTest(run: FocusGroupRun): string {
  const { url, maxSteps, logins } = run
  if (!url) return 'each reacts to the material without a browser'
  const signIns = `; sign-ins use ${countNoun(logins.length, 'test login')} filled with browser_fill_secret (each fill asks for approval under the user's settings)`
  return `each opens ${url}${hasOwnHosts(run) ? ' on its own 127.0.0.N address' : ''} in its own built-in browser tab, tests only that site, stays in character and uses at most about ${maxSteps} browser steps${logins.length ? signIns : ''}`
}

function statusLine(run: FocusGroupRun): string {
  const { id, name, status, stage, note, error, cp } = run
  const facts = [
    hasEnded(run) ? status : `${stage}${waitNote(run)}${note ? ` (${note})` : ''}`,
    cp.personas && `${cp.personas.length} testers`,
    cp.reports && `${reportCount(run)} reports`,
    cp.dir && `saved in ${cp.dir}`,
    error && `error: ${error}`,
  ]
  return `- ${id} "${name}": ${facts.filter(Boolean).join(', ')}`
}

/** For chats on the host only. */
export const focusGroupTools = ofGroup('agents', [
  focusGroup,
  ...runTools<FocusGroupRun>({
    name: 'focus_group',
    noun: 'focus group',
    runsOf: ({ focusGroups }) => focusGroups,
    status: 'Show the stage and progress of focus groups (running and recent ones), or one by id.',
    stop: 'Stop a running focus group and all of its testers (by id; with no id, the only one running).',
    oldestFirst: true,
    describe: statusLine,
  }),
])
