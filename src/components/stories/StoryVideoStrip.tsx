import { useEffect } from 'react'
import { type Story, scenesMade } from '../../../common/stories/story.ts'
import { useAppStore } from '../../store/store.ts'
import { RunStrip } from '../agents/RunStrip.tsx'

const LISTED = 3

export function StoryVideoStrip() {
  const stories = useAppStore((state) => state.stories)
  useEffect(() => void useAppStore.getState().refreshStories(), [])
  const newest = Object.values(stories)
    .sort((one, other) => other.startedAt - one.startedAt)
    .slice(0, LISTED)
  return <RunStrip kind="Story video" list={newest.map(asRun)} />
}

/** Without a single scene there is no video, though the story has ended in good order. */
const asRun = (story: Story) => ({
  ...story,
  name: story.title,
  status: story.status === 'done' && !scenesMade(story) ? ('failed' as const) : story.status,
})
