import type { FileMeta } from '../../common/files.ts'
import { asText, oneLine, truncate } from '../../common/text.ts'
import type { LadderRung } from '../models/ladder.ts'

/** A long job of many model calls that goes on after a restart. Each kind adds fields of its own. */
export interface StudyRun {
  id: string
  name: string
  goal: string
  /** Where its notes are posted. */
  chatId: string | null
  owner?: string | null
  startedAt: number
  endedAt?: number
  status: 'running' | 'done' | 'stopped' | 'failed'
  /** What it is doing, for people. */
  stage: string
  /** Every swarm that it has started. */
  swarms?: string[]
  /** The checkpoint: the outcome of every finished step. A step whose key holds a value is skipped. */
  cp: { today: string; attachments?: FileMeta[]; posted?: boolean }
}

/** A run that puts agents to work, through `stage`. */
export interface StagedRun extends StudyRun {
  swarms: string[]
  /** For each stage, how many specs never got a usable result. */
  unfinished: Record<string, number>
  /** How far the current try is. */
  note?: string
  cp: StudyRun['cp'] & { stages: Record<string, StageProgress> }
}

export interface StageProgress<Value = unknown> {
  /** The accepted values, by the position of their spec. */
  done: Record<number, Value>
  /** How many tries have ended: the rung of the next one. */
  round: number
  /** The swarm of the try in progress. */
  active: string | null
}

/** A run with what lives only in memory. It is also what `ask` takes. */
export type Live<Run extends StudyRun> = Run & {
  stopper: AbortController
  signal: AbortSignal
  /** Built anew at every start. */
  ladder: LadderRung[]
  savedAt: number
  /** It holds results that its file does not. */
  dirty?: boolean
}

export function assertNotStopped({ signal }: { signal: AbortSignal }): void {
  if (signal.aborted) throw new Error('Stopped')
}

/** On one line, and of a long text only the ends. */
export const short = (value: unknown, max: number): string => truncate(oneLine(asText(value)), max)
