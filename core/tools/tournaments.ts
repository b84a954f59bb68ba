import { isRecord } from '../../common/records.ts'
import { asText, countNoun, cutLine, lines, paragraphs, textOf } from '../../common/text.ts'
import type { Tool, ToolArgs, ToolContext } from '../../common/tools.ts'
import { type LadderRung, modelLadder } from '../models/ladder.ts'
import { leadModel } from '../studies/run.ts'
import { bracketText } from '../tournaments/bracket-text.ts'
import { reportName } from '../tournaments/report.ts'
import {
  CONTESTANT_TEMP,
  JUDGE_TEMP,
  type LiveTournament,
  newBracket,
  type TournamentRun,
} from '../tournaments/run.ts'
import { parseSchema } from '../tournaments/schema.ts'
import { progressLine } from '../tournaments/state.ts'
import { spendingText } from '../tournaments/wording.ts'
import { ownUploads } from './agents/shared.ts'
import { fields, flag, listOf, ofGroup, TEXT_LIST, text, whole } from './arguments.ts'
import { contextPathsOf, countArgument, newStudy, restartLine, runTools } from './studies.ts'

const CONTESTANTS = { usual: 8, least: 2, most: 64 }
const MAX_PROMPTS = 100
/** Characters: of a bracket's label, and of the goal in the label of the step. */
const LENGTH = { label: 70, step: 40 }

const tournament: Tool = {
  name: 'tournament',
  work: 'starts',
  risk: 'agents',
  timeoutMs: 120_000,
  description:
    "Run a response tournament. Use it when the user says tournament, tourney or bracket, or wants several answers fought out for the best one. Each prompt (one per reader) goes to the same number of Crouton contestants (default 8), which answer in strict JSON. Per prompt, the answers fight a single-elimination bracket: a Crouton judge picks the better answer of each pair against the goal, odd counts get a bye, until one champion is left. Then one 1M-context call reconciles all champions and the judges' reasons into the final answer (where they agree, conflicts, gaps), or polishes the champion when there is one prompt. An answer that does not parse or fit the schema gets one retry, then it is out; if a judge fails, the answer with more evidence wins. Contestants get the attachments and context files, but no web or PC tools. Everything runs at maximum reasoning, never on paid models. Returns at once with the plan; the final answer is posted in this chat and a report with the full bracket is saved to Downloads.",
  parameters: fields(['goal'], {
    name: text('Short name for the report'),
    goal: text(
      'What the answers are for, in full: contestants and judges cannot see this chat. The judges pick each winner against it.',
    ),
    prompt: text('The prompt every contestant answers (one bracket). Leave empty when prompts is given.'),
    prompts: { ...TEXT_LIST, description: 'One prompt per reader, each with its own bracket' },
    contestants: whole('Contestants per prompt (default 8, 2 to 64)'),
    schema: text(
      'Optional JSON Schema as JSON text, or a short description of the fields. Default: answer, key_points, evidence [claim, support, source], caveats and confidence from 0 to 1.',
    ),
    attachment_ids: { ...TEXT_LIST, description: 'Upload ids (f_...) every contestant gets' },
    context_paths: {
      ...TEXT_LIST,
      description: 'Folders or files on this PC, packed into one shared context',
    },
    reconcile: flag(
      'Whether one final call combines the champions; with one prompt it polishes the champion (default true)',
    ),
  }),
  label: ({ name, goal }) => `Tournament: ${asText(name) || cutLine(goal, LENGTH.step)}`,
  async run(args, ctx) {
    const record = await newRun(args, ctx)
    const ladder = await modelLadder(ctx.app)
    const run = ctx.app.tournaments!.start(record)
    return { text: planOf(run, ladder), meta: { tournamentId: run.id } }
  },
}

async function newRun(args: ToolArgs, ctx: ToolContext): Promise<TournamentRun> {
  const given = asText(args.goal).trim()
  const listed = [args.prompt, ...listOf(args.prompts)].map(readerOf).filter(({ prompt }) => prompt)
  const readers = listed.length ? listed.slice(0, MAX_PROMPTS) : [readerOf(given)]
  const goal = given || readers[0].prompt
  if (!goal) throw new Error('Give a goal and a prompt (or prompts).')

  const contestants = countArgument(args.contestants, CONTESTANTS)
  const study = newStudy('tn_', args.name, goal, ctx)
  return {
    ...study,
    ...parseSchema(args.schema),
    contestants,
    reconcile: args.reconcile !== false,
    contextPaths: await contextPathsOf(args.context_paths, ctx),
    cp: {
      ...study.cp,
      attachments: await ownUploads(args.attachment_ids, ctx),
      usage: { calls: 0, prompt: 0, completion: 0, reasoning: 0, cost: 0 },
      brackets: readers.map(({ name, prompt }) =>
        newBracket(cutLine(name || prompt, LENGTH.label), prompt, contestants),
      ),
    },
  }
}

function readerOf(entry: unknown): { name: string; prompt: string } {
  const { prompt, text, name, reader } = isRecord(entry) ? entry : ({ prompt: entry } as ToolArgs)
  return { name: asText(name || reader).trim(), prompt: textOf(prompt || text).trim() }
}

function planOf(run: LiveTournament, ladder: LadderRung[]): string {
  const { id, name, contestants: each, reconcile, contextPaths, cp } = run
  const { name: model, isDefault } = leadModel(ladder)
  const prompts = cp.brackets.length
  const several = prompts > 1
  const judges = prompts * (each - 1)
  const calls = prompts * each + judges + Number(reconcile)
  const files = cp.attachments.length + contextPaths.length
  const fields = run.schemaIsDefault ? ' (answer, key_points, evidence, caveats, confidence)' : ''
  const context = files
    ? `, each with the ${files > 1 ? 'files' : 'file'} in its ${isDefault ? '1M ' : ''}context`
    : ''
  const finalCall = several
    ? `one ${isDefault ? '1M-context ' : ''}${model} call reconciles every champion and the judges' reasons into the final answer (where they agree, conflicts, gaps)`
    : `one ${model} call polishes the champion using the runner-up and the judges' reasons`
  return lines(
    `Tournament "${name}" (${id}) is running. Plan:`,
    `1. Contestants: ${several ? `each of the ${prompts} prompts` : 'the prompt'} goes to ${each} ${model} contestants (${prompts * each} answers in all) at maximum reasoning and temperature ${CONTESTANT_TEMP}, answering in strict JSON${fields}${context}. An answer that fails the schema gets one retry, then it is out.`,
    `2. Bracket: ${several ? `in each of the ${prompts} brackets ` : ''}the valid answers are paired and a ${model} judge at temperature ${JUDGE_TEMP} picks the better one against the goal, with byes for odd counts, round after round until one champion is left: up to ${countNoun(each - 1, 'match')} per bracket, ${countNoun(judges, 'judge')} in all. If a judge fails, the answer with more evidence wins. Then the run waits some minutes for the user to pick the winner${several ? ' of the first bracket' : ''} in the Agents panel; without a pick the judges' champion stands.`,
    `3. Final: ${reconcile ? finalCall : 'the champions are posted as they are'}.`,
    `The answer is posted in this chat when it is done, and the full bracket is saved as "${reportName(run)}.md" in Downloads. About ${calls} model calls, all on ${model} at no cost; failed calls retry down the free ladder, never on paid models.`,
    restartLine(run),
    'Tell the user this plan in plain words and that they can follow it in the Agents panel; do not wait for it. tournament_status shows progress and tournament_stop cancels it.',
  )
}

function statusLine(run: TournamentRun): string {
  const report = run.cp.file ? `; report: ${run.cp.file}` : ''
  return `- ${run.id} "${run.name}": ${progressLine(run)}; ${spendingText(run)}${report}`
}

const withBrackets = (run: TournamentRun) =>
  paragraphs(
    statusLine(run),
    ...run.cp.brackets.map(
      (bracket, b) => `## Bracket ${b + 1}: ${bracket.label}\n${bracketText(run, bracket)}`,
    ),
  )

/** For chats on the host only. */
export const tournamentTools = ofGroup('agents', [
  tournament,
  ...runTools<TournamentRun>({
    name: 'tournament',
    noun: 'tournament',
    runsOf: ({ tournaments }) => tournaments,
    status:
      'Show the progress of running and recent tournaments, or the full bracket so far of the one whose id (tn_...) is given.',
    stop: 'Stop a running tournament (by id; with no id, the only one running).',
    describe: (run, isNamed) => (isNamed ? withBrackets(run) : statusLine(run)),
  }),
])
