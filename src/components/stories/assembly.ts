/**
 * When a story's clips are joined, and what becomes of the video. A join belongs to the page, not to a card: it
 * goes on while its chat is left, and two cards of one story start only one.
 */
import { useEffect } from 'react'
import { create } from 'zustand'
import { errorText } from '../../../common/errors.ts'
import { cutOf, type Story, withClips } from '../../../common/stories/story.ts'
import { post, uploadToServer } from '../../api/client.ts'
import { fileUrl } from '../../api/launch.ts'
import { useAppStore } from '../../store/store.ts'
import { canEncode } from './encoders.ts'
import { joinScenes } from './join.ts'

const NO_RECORDING =
  'Recording is not supported in this browser. Scene clips, script and captions remain downloadable individually.'

interface Assembly {
  /** The story's `cutOf` when the join began. */
  cut: string
  endedAt: number | null
  isJoining?: boolean
  warning?: string
  /** The address of a video that could not be uploaded, and lives only in this page. */
  unsaved?: string
}

/** The newest join of each story. */
const useAssemblies = create<Record<string, Assembly | undefined>>(() => ({}))

export const videoName = ({ id }: Story) => `story-${id}.webm`

/** Joins a finished story that has no video by itself, once for each time that it ends. */
export function useAssembly(story: Story): { video?: string; isJoining?: boolean; warning?: string } {
  const newest = useAssemblies((all) => all[story.id])
  const current = newest?.cut === cutOf(story) ? newest : undefined
  const { status, videoFileId } = story
  const wasTried = newest?.isJoining || current?.endedAt === story.endedAt
  const isDue = status === 'done' && !videoFileId && !wasTried && withClips(story).length > 0
  useEffect(() => {
    if (isDue) void assemble(story)
  }, [isDue, story])
  const video = videoFileId ? fileUrl(videoFileId, videoName(story)) : current?.unsaved
  return { video, isJoining: newest?.isJoining, warning: current?.warning }
}

export async function assemble(story: Story): Promise<void> {
  const before = useAssemblies.getState()[story.id]
  if (before?.isJoining) return
  if (before?.unsaved) URL.revokeObjectURL(before.unsaved)
  const cut = cutOf(story)
  const show = (state: Partial<Assembly>) =>
    useAssemblies.setState({ [story.id]: { cut, endedAt: story.endedAt, ...state } })
  if (!canEncode()) return show({ warning: NO_RECORDING })
  show({ isJoining: true })
  try {
    const video = await joinScenes(story)
    const unsaved = await keep(story.id, cut, video).then(
      () => undefined,
      () => URL.createObjectURL(video),
    )
    show({ unsaved })
  } catch (error) {
    const reason = errorText(error).replace(/\.$/, '')
    show({
      warning: `Assembly didn't finish: ${reason}. Scene clips, script and captions remain downloadable.`,
    })
  }
}

async function keep(id: string, cut: string, video: Blob): Promise<void> {
  // Meanwhile a scene may have been remade, a private chat ended or saved, or another window been quicker.
  const story = useAppStore.getState().stories[id]
  if (!story || story.videoFileId || cutOf(story) !== cut) return
  const file = new File([video], videoName(story), { type: video.type })
  const { id: fileId } = await uploadToServer(file, undefined, {
    private: story.private,
    chatId: story.chatId,
  })
  await post(`/api/story/${id}/video`, { fileId, cut })
  await useAppStore.getState().loadStory(id)
}
