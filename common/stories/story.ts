/** A story video: a script of a few scenes, each with a clip and a narration, which the interface joins into one. */

export interface StoryPart {
  type: 'story'
  storyId: string
  /** The story's files, in a private chat: what a chat names ends with it, or joins the history with it. */
  privateFiles?: string[]
}

/** Stands on a story's card where an answer names its model. */
export const STORY_VIDEO = { provider: 'story', id: 'Story Video' } as const

/** Seconds that a story can be asked to last. */
export const TARGETS = [30, 60, 90]
export const USUAL_TARGET = 60

export interface PlannedScene {
  heading: string
  /** What is spoken over the scene, and stands in its caption. */
  narration: string
  visual_prompt: string
  seconds: number
}

export interface StoryScene extends PlannedScene {
  index: number
  /** `blocked` by the content check; `unavailable` without a media PC that makes videos. */
  status: 'pending' | 'making' | 'done' | 'failed' | 'blocked' | 'unavailable'
  /** The scene's clip. */
  fileId: string | null
  /** The clip from before, while the scene is made again. */
  formerFileId?: string
  narrationFileId: string | null
  narrationStatus: 'pending' | 'making' | 'done' | 'silent'
  /** Why the clip or the narration is missing. */
  error: string | null
  blockedRule?: string
}

export interface Story {
  id: string
  title: string
  topic: string
  chatId: string | null
  targetSeconds: number
  voice: 'myvoice' | 'silent'
  /** Captions are painted into the joined video. */
  captions: boolean
  /** Nothing lifts the content check. */
  explicit: false
  status: 'running' | 'done' | 'failed'
  stage: string
  /** Empty until the script is written. */
  scenes: StoryScene[]
  owner: string | null
  startedAt: number
  endedAt: number | null
  error: string | null
  /** Why the result is partial; else empty. */
  note: string
  /** The joined video, while it holds just the clips and narrations that the story has. */
  videoFileId: string | null
  /** The story's chat is private, and so must the joined video be. */
  private: boolean
  /** How far the story is, in a few words. */
  line: string
}

type WithScenes = Pick<Story, 'scenes'>

export const scenesMade = ({ scenes }: WithScenes) => scenes.filter(({ status }) => status === 'done').length

/** The scenes of the joined video. */
export const withClips = ({ scenes }: WithScenes) => scenes.filter(({ fileId }) => fileId)

/** What a joined video is made of: it is out of date once this differs. */
export const cutOf = (story: WithScenes): string =>
  withClips(story)
    .map(({ fileId, narrationFileId }) => `${fileId}+${narrationFileId ?? ''}`)
    .join(' ')

const USUAL_SECONDS = 5
export const secondsOf = ({ seconds }: PlannedScene) => seconds || USUAL_SECONDS
