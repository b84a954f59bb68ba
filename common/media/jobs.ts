/** The media PC as others see it: what it can do, and what waits for it. */
import type { Engine, MediaKind, MediaLimits } from './formats.ts'

export interface MediaPcStatus {
  reachable: boolean
  /** The address that answered. */
  url?: string
  pc?: string
  /** Whether ComfyUI, which does the drawing, runs there. */
  comfy?: boolean
  /** Which engines are installed; null when that is not known. */
  engines: Partial<Record<Engine, Partial<Record<MediaKind, boolean>>>> | null
  limits?: MediaLimits
  styles?: string[]
  /** Why the engines are not known, for the person. */
  note?: string
}

/** One photo, video, edit or scene. Times are milliseconds; what is not known yet is null. */
export interface MediaJob {
  id: string
  source: 'Chat' | 'Direct' | 'Edit' | 'Story'
  chatId: string | null
  /** The reply that the job fills. */
  messageId: string | null
  /** The title is empty for a private chat, like the label. */
  chatTitle: string
  kind: MediaKind
  engine: Engine
  /** The person's own words. */
  label: string
  owner: string | null
  status: 'writing' | 'queued' | 'running' | 'done' | 'failed'
  createdAt: number
  submittedAt: number | null
  startedAt: number | null
  endedAt: number | null
  runnerId: string | null
  pc: string | null
  width: number | null
  height: number | null
  seconds: number | null
  /** How many jobs come first on the media PC. */
  ahead: number | null
  /** The media PC has given no answer for a while. */
  isSilent?: boolean
  error: string | null
  sourceFileId: string | null
  parentFileId: string | null
  variations: number | null
  fileId?: string
}

export const isUnderWay = ({ status }: MediaJob) => status !== 'done' && status !== 'failed'

export interface MediaJobView extends MediaJob {
  position: number | null
  /** How far the job is, from 0 to 1. */
  progress: number
  /** The seconds that are left; the next two are those that have passed and those expected in all. */
  etaS: number | null
  elapsedS: number
  expectedS: number
}

/** However long a job overruns, it is not shown as finished. */
const MOST_PROGRESS = 0.97
export const LEAST_LEFT_S = 5

export const progressOf = (elapsedS: number, expectedS: number) =>
  Math.min(MOST_PROGRESS, elapsedS / Math.max(1, expectedS))

/** A job in the runner's own line, from this program (`brennic`) or any other. */
export interface RunnerItem {
  source: string
  jobId: string
  kind: string
  status: string
  position?: number | null
  elapsedS?: number | null
  expectedS?: number | null
  etaS?: number | null
}

export interface RunnerReport {
  pc?: string
  at?: number
  items?: RunnerItem[]
  /** What the organisation's studio has still to send. */
  studioWaiting?: { photos?: number; videos?: number } | null
}

export interface MediaQueueSnapshot {
  /** When the figures were taken; a screen counts on from there. */
  at?: number
  /** All jobs, the newest first. */
  jobs: MediaJobView[]
  queue: (Omit<RunnerReport, 'items'> & { others: RunnerItem[] }) | null
}
