/** What the Media settings can offer, given what the media PC can do. */
import type { MediaChoices } from '../../../common/media/choices.ts'
import {
  ASPECTS,
  type Aspect,
  DEFAULT_LIMITS,
  ENGINES,
  longestEdge,
  longestVideo,
  type MediaKind,
  type MediaLimits,
  modelName,
  VIDEO_BUDGET,
} from '../../../common/media/formats.ts'
import type { MediaPcStatus } from '../../../common/media/jobs.ts'
import { MEDIA_PC } from '../../../common/recovery-rules.ts'

export const EDGE_STEP = 64

/** The longest edge of a clip of this shape and length that stays within the budget. */
function maxVideoLongEdge(aspect: Aspect, seconds: number): number {
  const ratio = Math.max(...ASPECTS[aspect]) / Math.min(...ASPECTS[aspect])
  return Math.floor(Math.sqrt((VIDEO_BUDGET / seconds) * ratio) / EDGE_STEP) * EDGE_STEP
}

/** The length limits the edge, and then the edge the length. */
export function possible(wanted: MediaChoices, limits: MediaLimits = DEFAULT_LIMITS) {
  const { kind, aspect } = wanted
  const ofEngine = longestEdge(limits, kind, 'flux')
  const ofLength = maxVideoLongEdge(aspect, Math.min(wanted.seconds, longestVideo(limits, 0)))
  const edgeLimit = kind === 'video' ? Math.min(ofEngine, ofLength) : ofEngine
  const longEdge = Math.min(wanted.longEdge, edgeLimit)
  const lengthLimit = longestVideo(limits, longEdge)
  return { edgeLimit, longEdge, lengthLimit, seconds: Math.min(wanted.seconds, lengthLimit) }
}

/** The status line, and whether something stands in the way. */
export function readiness(status: MediaPcStatus | undefined, kind: MediaKind): [text: string, isBad?: true] {
  if (!status) return ['Checking the media PC…']
  const { engines, comfy, note, pc = MEDIA_PC } = status
  if (!engines && note) return [note, true]
  if (engines && !engines.flux?.[kind]) return [`${ENGINES.flux} ${kind}s are unavailable on ${pc}.`, true]
  if (engines && !comfy) return [`ComfyUI isn’t running on ${pc}.`, true]
  return [`${modelName('flux', kind)} on ${pc}${kind === 'video' ? ' · videos take 3 to 5 minutes' : ''}`]
}
