import { useEffect } from 'react'
import { useAppStore } from '../../store/store.ts'
import { RunStrip } from '../agents/RunStrip.tsx'

const LISTED = 3

export function StoryVideoStrip() {
  const stories = useAppStore((state) => state.stories)
  useEffect(() => void useAppStore.getState().refreshStories(), [])
  const newest = Object.values(stories)
    .sort((one, other) => other.startedAt - one.startedAt)
    .slice(0, LISTED)
  return <RunStrip kind="Story video" list={newest.map((story) => ({ ...story, name: story.title }))} />
}
