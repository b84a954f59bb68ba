import { claimCount, type ResearchState, refreshFailure } from '../../common/research.ts'
import { asText, cutLine } from '../../common/text.ts'
import { MINUTE } from '../../common/time.ts'
import type { Tool, ToolArgs, ToolContext } from '../../common/tools.ts'
import { expandDeepResearch } from '../research/expand.ts'
import { refreshDeepResearch } from '../research/refresh.ts'
import { listDeepResearch, reportOf, stopDeepResearch } from '../research/research.ts'
import type { ResearchRun } from '../research/run.ts'
import { ownUploads } from './agents/shared.ts'
import { fields, ofGroup, TEXT_LIST, text, textParameters } from './arguments.ts'
import { BY_ID, callerOf, contextPathsOf, newStudy } from './studies.ts'

const LABEL_LENGTH = 50

const deepResearch: Tool = {
  name: 'deep_research',
  work: 'starts',
  risk: 'agents',
  timeoutMs: 2 * MINUTE,
  description:
    'Deep research, for questions that need more than a quick search: the question becomes a plan that the user approves, then a Crouton swarm gathers sources, a verifier drops unsupported claims and a writer produces one cited report (numbered [n] citations, bibliography, conflicts and confidence), saved to the Research Library. Returns at once with the plan; the report is posted in this chat when done.',
  parameters: fields(['goal'], {
    name: text('Short name for the report'),
    goal: text('The question, in full (the agents cannot see this chat)'),
    context_paths: { ...TEXT_LIST, description: 'Folders or files on this PC that the agents get' },
    attachment_ids: { ...TEXT_LIST, description: 'Upload ids (f_...) that the agents get' },
  }),
  label: ({ name, goal }) => `Deep research: ${cutLine(name || goal, LABEL_LENGTH)}`,
  async run(args, ctx) {
    const { id, name } = ctx.app.research.start(await createRun(args, ctx))
    return {
      text: `Deep research "${name}" (${id}) is planning. The plan will appear as an approval card (Approve / Cancel) before any research runs. Nothing is researched until you approve it. The cited report will be saved to the Research Library and posted here. To edit the plan, the user opens the report in the Research Library.`,
      meta: { researchId: id },
    }
  },
}

async function createRun(args: ToolArgs, ctx: ToolContext): Promise<ResearchRun> {
  const goal = asText(args.goal).trim() || asText(args.name).trim()
  if (!goal) throw new Error('Give a goal or question. Its place is "goal".')
  const study = newStudy('dr_', args.swarm_name || args.name, goal, ctx)
  return {
    ...study,
    contextPaths: await contextPathsOf(args.context_paths, ctx),
    note: '',
    cp: { ...study.cp, attachments: await ownUploads(args.attachment_ids, ctx), version: 1 },
  }
}

const status: Tool = {
  name: 'deep_research_status',
  risk: 'read',
  description: 'Show deep research runs (running and recent), or one by id, with their counts and files.',
  parameters: BY_ID,
  label: () => 'Deep research status',
  async run({ id }, ctx) {
    const reports = await listDeepResearch(ctx.app.research, callerOf(ctx))
    const lines = reports.filter((report) => !id || report.id === id).map(statusLine)
    return lines.join('\n') || (id ? `No deep research ${asText(id)}.` : 'No deep research reports yet.')
  },
}

function statusLine(report: ResearchState): string {
  const { id, name, status, stage, sources, version, line, file, owner } = report
  const state = status === 'running' ? stage : status
  const counts = `${sources} sources, ${claimCount(report)}${withoutAnswer(report)}, version ${version}`
  const place = file && `, saved in ${owner ? 'the Research Library' : file}`
  return `- ${id} "${name}": ${state}, ${counts}${line && ` (${line})`}${place || ''}`
}

const withoutAnswer = ({ unanswered }: ResearchState) =>
  unanswered.length ? `, nothing found for: ${unanswered.join(' | ')}` : ''

const stop: Tool = {
  name: 'deep_research_stop',
  work: 'ends',
  risk: 'agents',
  description:
    'Stop a running deep research and cancel its swarm. Nothing is posted and no partial report is kept.',
  parameters: { ...BY_ID, required: ['id'] },
  label: ({ id }) => `Stop deep research ${asText(id)}`,
  async run({ id }, ctx) {
    const run = await ctx.app.research.find(id, callerOf(ctx))
    if (!run) return `No deep research ${asText(id)}.`
    await stopDeepResearch(ctx.app.research, run)
    return `Stopping deep research ${id}.`
  },
}

const refresh: Tool = {
  name: 'deep_research_refresh',
  risk: 'agents',
  timeoutMs: 60 * MINUTE,
  description:
    'Refresh a saved deep research report for newer sources: research, verification and writing run again with the same plan. Makes version n+1 (the old version stays on disk) and returns the sources added and removed.',
  parameters: { ...BY_ID, required: ['id'] },
  label: ({ id }) => `Refresh deep research ${asText(id)}`,
  async run({ id }, ctx) {
    const runs = ctx.app.research
    const state = await refreshDeepResearch(runs, await reportOf(runs, id, callerOf(ctx)))
    const failure = refreshFailure(state)
    if (failure) throw new Error(failure)
    const { name, version, sources, conflicts, diff, file } = state
    const listed = (urls?: string[]) => urls?.join(', ') || 'none'
    return `Refreshed "${name}" to version ${version}. Sources: ${sources} (${claimCount(state)}, ${conflicts} conflicts${withoutAnswer(state)}). Added sources: ${listed(diff?.added)}. Removed sources: ${listed(diff?.removed)}. Saved in ${file}.`
  },
}

const expand: Tool = {
  name: 'deep_research_expand',
  risk: 'agents',
  timeoutMs: 10 * MINUTE,
  description:
    'Expand one section of a saved deep research report from its dossier. Only the writer runs, for that section.',
  parameters: fields(['id', 'section'], textParameters('id', 'section')),
  label: ({ section }) => `Expand ${asText(section)}`,
  async run({ id, section }, ctx) {
    const run = await reportOf(ctx.app.research, id, callerOf(ctx))
    await expandDeepResearch(ctx.app.research, run, section, ctx.signal)
    const place = run.owner ? 'the Research Library' : run.cp.file
    return `Expanded "${asText(section) || 'Findings'}" in "${run.name}" (version ${run.cp.version}). Saved in ${place}.`
  },
}

export const deepResearchTools = ofGroup('agents', [deepResearch, status, stop, refresh, expand])
