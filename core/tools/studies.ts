/** What the tools of all studies have in common. */
import type { App } from '../../common/app.ts'
import { localDate } from '../../common/dates.ts'
import { uid } from '../../common/ids.ts'
import { memberIn } from '../../common/owners.ts'
import { hasEnded } from '../../common/studies.ts'
import { asText, cutLine, lines, upperFirst } from '../../common/text.ts'
import type { Caller, Tool, ToolContext } from '../../common/tools.ts'
import { existing, isFolder } from '../pc/existing-file.ts'
import { resolvePath } from '../pc/paths.ts'
import type { Live, StagedRun, StudyRun } from '../studies/run.ts'
import type { StudyRuns } from '../studies/study-runs.ts'
import { fields, textsOf, wholeArgument } from './arguments.ts'
import { uploadNamed } from './pc/read-file.ts'

const NAME_LENGTH = 60

/** The parameters of a tool that shows or stops runs. */
export const BY_ID = fields([], { id: { type: 'string' } })

/** Whose runs the caller reaches, and whose a new one is: in an organisation, always somebody's. */
export const callerOf = (ctx: Caller) => memberIn(ctx.app, ctx.app.approvals.ownerOf(ctx))

/** The fields with which every run begins. Without a name it is called after its goal. */
export const newStudy = (prefix: string, name: unknown, goal: string, ctx: ToolContext) =>
  ({
    id: uid(prefix),
    // The name stands in headings, lists and a folder's name, so it is cut on one line.
    name: cutLine(name, NAME_LENGTH) || cutLine(goal, NAME_LENGTH),
    goal,
    chatId: ctx.chatId ?? null,
    owner: callerOf(ctx) ?? null,
    startedAt: Date.now(),
    endedAt: null,
    status: 'running',
    stage: 'starting',
    error: null,
    swarms: [],
    unfinished: {},
    cp: { today: localDate(), stages: {} },
  }) satisfies StagedRun

/** How many testers, steps or contestants. Zero counts as left out. */
export const countArgument = (value: unknown, bounds: { usual: number; least: number; most: number }) =>
  wholeArgument(value || bounds.usual, bounds.usual, bounds.least, bounds.most)

/** Fails where there is nothing: hundreds of agents would work without what they were to read. */
export async function contextPathsOf(argument: unknown, ctx: ToolContext): Promise<string[]> {
  const paths = textsOf(argument).filter((path) => path.trim())
  return Promise.all(paths.map((path) => placeOf(path, ctx)))
}

async function placeOf(given: string, ctx: ToolContext): Promise<string> {
  const path = resolvePath(given)
  const isMember = !!ctx.app.tenant
  if (!isMember && (await isFolder(path))) return path
  // By its name a model means the file of this chat, which it has read.
  const upload = await uploadNamed(given, ctx)
  if (upload)
    throw new Error(
      `"${upload.name}" belongs to this chat. Name it in attachment_ids if this tool takes them, or put what matters of it into the goal.`,
    )
  if (isMember)
    throw new Error(
      'Folders and files on the host PC are not available here. Attach files to the chat instead.',
    )
  await existing(path)
  return path
}

/** For a plan. */
export const restartLine = ({ unwritten }: Live<StudyRun>): string =>
  unwritten
    ? 'This chat is private, so the run ends if Brennic AI restarts.'
    : 'If Brennic AI restarts, it carries on where it left off.'

interface RunTools<R extends StudyRun> {
  /** As in `bid_status`. */
  name: string
  /** As in "Stop bid pack". */
  noun: string
  runsOf(app: App): StudyRuns<R> | undefined
  /** What models are told of each tool. */
  status: string
  stop: string
  /** They are listed in the order of their start; else the newest stands first. */
  oldestFirst?: true
  /** A line, or more for a run that was named. */
  describe(run: R, isNamed: boolean): string
}

/** The tools that show the runs of one kind in this launch, and stop them. */
export const runTools = <R extends StudyRun>(kind: RunTools<R>): Tool[] => [
  {
    name: `${kind.name}_status`,
    risk: 'read',
    description: kind.status,
    parameters: BY_ID,
    label: () => `${upperFirst(kind.noun)} status`,
    async run(args, ctx) {
      const id = asText(args.id)
      const runs = kind.runsOf(ctx.app)!.list(callerOf(ctx))
      const found = runs.filter((run) => !id || run.id === id).sort((a, b) => a.startedAt - b.startedAt)
      if (!kind.oldestFirst) found.reverse()
      if (found.length) return lines(...found.map((run) => kind.describe(run, !!id)))
      return id ? `No ${kind.noun} ${id}.` : `No ${kind.noun}s have run since Brennic AI started.`
    },
  },
  {
    name: `${kind.name}_stop`,
    work: 'ends',
    risk: 'agents',
    description: kind.stop,
    parameters: BY_ID,
    label: ({ id }) => `Stop ${kind.noun} ${asText(id)}`.trim(),
    run: ({ id }, ctx) => stopRun(kind, asText(id), ctx),
  },
]

/** The run with that id, or without an id the only one that goes on. */
async function stopRun<R extends StudyRun>({ noun, runsOf }: RunTools<R>, id: string, ctx: ToolContext) {
  const runs = runsOf(ctx.app)!
  const found = runs.list(callerOf(ctx)).filter((run) => (id ? run.id === id : !hasEnded(run)))
  if (!found.length) return id ? `No ${noun} ${id}.` : `No ${noun} is running.`
  if (found.length > 1) {
    const names = found.map((run) => `${run.id} "${run.name}"`).join(', ')
    // As an answer it would stand on the screen as a run that was stopped.
    throw new Error(`${found.length} ${noun}s are running; say which: ${names}.`)
  }
  const [run] = found
  if (hasEnded(run)) return `${upperFirst(noun)} "${run.name}" is not running (${run.status}).`
  await runs.stop(run)
  return `Stopping ${noun} "${run.name}".`
}
