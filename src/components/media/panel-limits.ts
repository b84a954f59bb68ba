/** What the Media settings can offer, given what the media PC can do. */
import type { MediaChoices } from '../../../common/media/choices.ts'
import {
  ASPECTS,
  type Aspect,
  DEFAULT_LIMITS,
  longestEdge,
  longestVideo,
  type MediaLimits,
  VIDEO_BUDGET,
} from '../../../common/media/formats.ts'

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
