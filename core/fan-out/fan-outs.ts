import type { App } from '../../common/app.ts'
import { type StudyKind, StudyRuns } from '../studies/study-runs.ts'
import { postNote } from './notes.ts'
import { runFanOut } from './pipeline.ts'
import type { FanOutRun, FanOuts } from './run.ts'

declare module '../../common/app.ts' {
  interface App {
    /** On the host only: a fan-out reads folders of this PC and writes into its Downloads. */
    fanOuts?: FanOuts
  }
}

const FAN_OUT: StudyKind<FanOutRun> = {
  noun: 'fan out',
  folder: 'fan-outs',
  saved: [
    'id',
    'name',
    'goal',
    'chatId',
    'branches',
    'branchCount',
    'engineers',
    'agentsPerBranch',
    'bestPerBranch',
    'itemFields',
    'instructions',
    'contextPaths',
    'deploy',
    'deployTools',
    'startedAt',
    'endedAt',
    'status',
    'stage',
    'swarms',
    'unfinished',
    'cp',
  ],
  defaults: () => ({ swarms: [], unfinished: {} }),
  pipeline: runFanOut,
  failed: ({ app }, run) => postNote(app, run, `Fan out "${run.name}" stopped with an error: ${run.error}`),
}

export const createFanOuts = (app: App): FanOuts => new StudyRuns(app, FAN_OUT)
