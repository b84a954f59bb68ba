import { ENGINES, type MediaKind, modelName } from '../../../common/media/formats.ts'
import type { MediaPcStatus } from '../../../common/media/jobs.ts'
import { MEDIA_PC } from '../../../common/recovery-rules.ts'

/** What the media PC can make now, in one line, and whether something stands in the way. */
export function readiness(status: MediaPcStatus | undefined, kind: MediaKind): [text: string, isBad?: true] {
  if (!status) return ['Checking the media PC…']
  const { engines, comfy, note, pc = MEDIA_PC } = status
  if (!engines && note) return [note, true]
  if (engines && !engines.flux?.[kind]) return [`${ENGINES.flux} ${kind}s are unavailable on ${pc}.`, true]
  if (engines && !comfy) return [`ComfyUI isn’t running on ${pc}.`, true]
  return [`${modelName('flux', kind)} on ${pc}${kind === 'video' ? ' · videos take 3 to 5 minutes' : ''}`]
}
