import type { App } from '../../common/app.ts'
import { type StudyKind, StudyRuns } from '../studies/study-runs.ts'
import { postFailure } from './notes.ts'
import { runFanOut } from './pipeline.ts'
import type { FanOutRun, FanOuts } from './run.ts'

const FAN_OUT: StudyKind<FanOutRun> = {
  noun: 'fan out',
  folder: 'fan-outs',
  form: { name: '', swarms: [''], unfinished: {}, cp: { stages: {} } },
  pipeline: runFanOut,
  ending(app, { cp }) {
    if (cp.deployAgentId) app.agents.stop(cp.deployAgentId)
  },
  failed: postFailure,
}

export const createFanOuts = (app: App): FanOuts => new StudyRuns(app, FAN_OUT)
