import { type Story, type StoryScene, scenesMade } from '../../common/stories/story.ts'
import { cutLine } from '../../common/text.ts'
import { type Live, storedOf } from '../studies/run.ts'
import type { StudyRuns } from '../studies/study-runs.ts'
import { LEFT_OUT } from './source.ts'

const ERROR_IN_LINE = 160

/** What `stories/<id>.json` holds. */
export interface StoryRecord extends Omit<Story, 'line' | 'private'> {
  /** What the script is written from. */
  sourceText: string
  /** Refused sentences were taken out of the text. */
  isAbridged?: true
  /** Why the story has a single scene. */
  scriptNote?: string
  /** Why the story is silent; `note` itself is about the clips. */
  voiceNote?: string
  createdBy: 'assistant'
  cp: { today: string }
}

export type LiveStory = Live<StoryRecord> & {
  /** Single scenes that are being made again. */
  remakes?: Set<Promise<void>>
  /** The story had ended, and runs only for its remakes: the last of them ends it again. */
  isReopened?: boolean
}

export type Stories = StudyRuns<StoryRecord>

export const STAGES = { planning: 'planning', scenes: 'making scenes', narrating: 'narrating' }

export function publicView(story: LiveStory): Story {
  const { remakes, isReopened, sourceText, createdBy, cp, ...record } = storedOf<StoryRecord>(
    story,
  ) as LiveStory
  const { isAbridged, scriptNote, voiceNote, ...shown } = record
  const note = [isAbridged && LEFT_OUT, scriptNote, story.note, voiceNote].filter(Boolean).join(' ')
  return {
    ...shown,
    note,
    scenes: structuredClone(story.scenes),
    private: !!story.unwritten,
    line: progressLine(story),
  }
}

function progressLine(story: StoryRecord): string {
  const { status, stage, error, scenes } = story
  const count = `${scenesMade(story)} of ${scenes.length}`
  if (status === 'done')
    return scenesMade(story)
      ? `finished: ${count} scenes made`
      : 'no scene could be made; its script is ready'
  if (status === 'failed') return `stopped: ${cutLine(error, ERROR_IN_LINE)}`
  const lines = {
    [STAGES.planning]: 'writing the script…',
    [STAGES.scenes]: `making scenes: ${count} done`,
    [STAGES.narrating]: 'narrating scenes…',
  }
  return lines[stage] ?? (stage || 'working…')
}

/** The file's name without its extension. */
export const sceneFileName = ({ id }: StoryRecord, { index }: StoryScene) =>
  `ai-story-${id}-scene-${index + 1}`
