import { Download, TriangleAlert } from 'lucide-react'
import { useEffect, useState } from 'react'
import { errorText } from '../../../common/errors.ts'
import { type Story, type StoryPart, scenesMade, withClips } from '../../../common/stories/story.ts'
import { buildStoryScript, buildStorySrt } from '../../../common/stories/texts.ts'
import type { PartProps } from '../../slots/parts.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { download } from '../widgets/download.ts'
import { Meter, Spinner } from '../widgets/marks.tsx'
import { assemble, useAssembly, videoName } from './assembly.ts'
import { Storyboard } from './Storyboard.tsx'
import './stories.css'

const LOOK_EVERY = 3000

/** A story video in its chat: how far it is, its scenes, and at last the joined video. */
export function StoryPlayer({ part: { storyId } }: PartProps<StoryPart>) {
  const { story, failure } = useStory(storyId)
  if (story) return <StoryCard story={story} failure={failure} />
  return (
    <p className="note" role="status">
      {failure ? `This story could not be loaded: ${failure}` : 'Loading story…'}
    </p>
  )
}

/** Events keep it fresh; until it has ended it is also asked for. */
function useStory(id: string): { story?: Story; failure: string } {
  const story = useAppStore((state): Story | undefined => state.stories[id])
  const [failure, setFailure] = useState('')
  const hasEnded = !!story && story.status !== 'running'
  useEffect(() => {
    if (hasEnded) return
    const look = () =>
      useAppStore
        .getState()
        .loadStory(id)
        .then(() => '', errorText)
        .then(setFailure)
    void look()
    const timer = setInterval(look, LOOK_EVERY)
    return () => clearInterval(timer)
  }, [id, hasEnded])
  return { story, failure: hasEnded ? '' : failure }
}

function statusText(story: Story): string {
  const count = `${scenesMade(story)} of ${story.scenes.length} scenes`
  const texts = {
    running: `${story.stage}: ${count}`,
    done: `Done: ${count}`,
    failed: `Stopped: ${story.error ?? ''}`,
  }
  return texts[story.status]
}

function StoryCard({ story, failure }: { story: Story; failure: string }) {
  const { id, title, status, note, scenes } = story
  const { video, isJoining, warning = failure } = useAssembly(story)
  const share = scenesMade(story) / (scenes.length || 1)
  const hasScript = scenes.length > 0
  return (
    <figure className="card stack stories-card" aria-label={`Story video: ${title}`}>
      <figcaption>
        <h3 dir="auto">{title}</h3>
        <span className="note" role="status">
          {status === 'running' && <Spinner size={12} />}
          {statusText(story)}
        </span>
      </figcaption>
      {note && <p className="note">{note}</p>}
      {warning && (
        <p className="note stories-warning" role="alert">
          <TriangleAlert />
          {warning}
        </p>
      )}
      <Meter value={share} label={`${Math.round(share * 100)}% of scenes done`} />
      <Storyboard story={story} />
      {video ? (
        // biome-ignore lint/a11y/useMediaCaption: its captions are part of the picture
        <video
          className="stories-video"
          src={video}
          aria-label={`Assembled story video: ${title}`}
          preload="metadata"
          controls
          playsInline
        />
      ) : (
        <div className="actions gap-x-3 gap-y-1">
          <ActionButton
            size="sm"
            variant="primary"
            disabled={isJoining || !withClips(story).length}
            onClick={() => assemble(story)}
          >
            {isJoining && <Spinner />}
            {isJoining ? 'Assembling… (real-time)' : 'Assemble video'}
          </ActionButton>
          <span className="note">
            Assembly is real-time in the browser; scene downloads stay available if you skip it.
          </span>
        </div>
      )}
      <div className="actions gap-1.5">
        {video && (
          <a className="button sm" href={video} download={videoName(story)}>
            <Download />
            Download video
          </a>
        )}
        <ActionButton
          size="sm"
          icon={Download}
          disabled={!hasScript}
          onClick={() => download(`story-${id}.md`, buildStoryScript(story))}
        >
          Download script
        </ActionButton>
        <ActionButton
          size="sm"
          icon={Download}
          disabled={!hasScript}
          onClick={() => download(`story-${id}.srt`, buildStorySrt(story), 'text/plain;charset=utf-8')}
        >
          Download captions (.srt)
        </ActionButton>
      </div>
    </figure>
  )
}
