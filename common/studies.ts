/** What core and interface both know of a study: a long job of many model calls that outlasts a restart. */

export type RunEnd = 'done' | 'stopped' | 'failed'
export type RunStatus = 'running' | RunEnd

/** What the windows know of every study. */
export interface StudyState {
  id: string
  name: string
  status: RunStatus
  stage: string
  /** How far the study is, in a sentence. */
  line: string
  /** Its report, or the folder of its files, once they are written. */
  file: string | null
  startedAt: number
  endedAt: number | null
}

/** A workflow that the person does not let go on is `cancelled`. */
export type AnyEnd = RunEnd | 'cancelled'

const ENDS: string[] = ['done', 'stopped', 'failed', 'cancelled'] satisfies AnyEnd[]

/** Whether a run is over. Kinds have words of their own for being under way; those for the end are the same for all. */
export const hasEnded = ({ status }: { status: string }): boolean => ENDS.includes(status)

/** The stage of a study that asks the person. */
export const WAITING_FOR_VOTE = 'waiting_for_vote'
