import type { App } from '../../common/app.ts'
import { StatusError } from '../../common/errors.ts'
import { closeTabsOfAgents } from '../browser/callers.ts'
import { maybe, optional } from '../store/form.ts'
import { TEXT } from '../store/forms.ts'
import { packContext } from '../studies/files.ts'
import { failureNote } from '../studies/notes.ts'
import { type StudyKind, StudyRuns } from '../studies/study-runs.ts'
import { deletePasswords } from './logins.ts'
import { moderate } from './moderator.ts'
import { postResult } from './note.ts'
import { writeFiles } from './output.ts'
import { planPersonas } from './planner.ts'
import {
  DEFAULT_NAME,
  type FocusGroupRun,
  type FocusGroups,
  KIND,
  type LiveFocusGroup,
  reportCount,
} from './run.ts'
import { runTesters, testersOf } from './testers.ts'
import { runVote, voteState } from './vote.ts'

/** Runs the steps whose outcome the checkpoint does not hold yet. Entering one saves the one before. */
async function runFocusGroup(runs: FocusGroups, run: LiveFocusGroup): Promise<undefined> {
  const { app } = runs
  const { cp } = run
  const tell = (news: string) =>
    app.events.emit('toast', { kind: 'info', text: `Focus group "${run.name}": ${news}` })

  await packContext(runs, run, DEFAULT_NAME)
  if (!cp.personas) {
    runs.enter(run, 'writing personas')
    cp.personas = await planPersonas(app, run)
  }
  if (!cp.reports) {
    runs.enter(run, 'testers')
    tell(`${run.count} testers starting`)
    cp.reports = await runTesters(runs, run)
  }
  // From none at all, the moderator would write findings all the same.
  if (!reportCount(run)) throw new Error(`no tester sent a report (${testersOf(run)[0].failure})`)
  if (!cp.report) {
    runs.enter(run, 'moderator')
    tell(`${reportCount(run)} reports in; the moderator is merging them`)
    cp.report = await moderate(runs, run)
  }
  run.note = ''
  await runVote(runs, run)
  if (!cp.dir) {
    runs.enter(run, 'saving')
    Object.assign(cp, await writeFiles(runs, run))
    runs.save(run)
  }
  await postResult(runs, run)
}

const FOCUS_GROUP: StudyKind<FocusGroupRun> = {
  noun: 'focus group',
  folder: 'focus-groups',
  form: {
    name: '',
    swarms: [''],
    unfinished: {},
    cp: {
      voteFindings: optional([{ id: TEXT, title: '', severity: maybe(0), page: maybe('') }]),
      vote: optional({}),
    },
  },
  isWhole: ({ count, cp }) => count > 0 && !!cp.stages,
  pipeline: runFocusGroup,
  announce(app, run) {
    const state = voteState(run)
    if (state) app.events.emit('focusgroup', state)
  },
  ending(app, run) {
    deletePasswords(app, (id) => id === run.id)
    // Not sooner: a tab takes its replay along, which helps to judge the findings in the vote.
    const agents = run.swarms.flatMap((swarmId) => app.agents.members(swarmId))
    closeTabsOfAgents(app, agents)
  },
  failed: failureNote(DEFAULT_NAME, KIND, 'focusGroupId', ({ cp }) => cp.report),
  forgetFailures({ cp, logins }) {
    if (cp.reports?.some(Boolean)) return
    if (logins.some(({ temp }) => temp))
      throw new StatusError(
        409,
        'Its test passwords were deleted when it ended. Ask for it again in the chat.',
      )
    delete cp.reports
  },
  tooLateToStop: ({ cp }) => !!cp.report,
}

export const createFocusGroups = (app: App): FocusGroups => new StudyRuns(app, FOCUS_GROUP)

/** Resumes runs, and deletes the passwords of those that will never end: a private chat's has left no file. */
export async function resumeFocusGroups({ focusGroups: runs }: App): Promise<void> {
  if (!runs) return
  await runs.resume()
  // A quit meanwhile has kept runs from being picked up that are not over.
  if (!runs.app.store.closed) deletePasswords(runs.app, (id) => !runs.live.has(id))
}
