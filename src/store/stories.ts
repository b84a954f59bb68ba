import type { Story } from '../../common/stories/story.ts'
import { api } from '../api/client.ts'
import { refresher } from './joined.ts'
import { atStart, onEvents, type Slice } from './state.ts'
import { type RunsById, withRun } from './studies.ts'

interface StoriesSlice {
  /** The story videos that a card or the strip has asked for, and those that have changed since the start. */
  stories: RunsById<Story>
  loadStory(id: string): Promise<void>
  refreshStories(): Promise<void>
}

atStart({ load: async (state) => Object.keys(state.stories).length && state.refreshStories() })
onEvents({ 'story.update': (story, set) => set(({ stories }) => ({ stories: withRun(stories, story) })) })

export const stories: Slice<StoriesSlice> = (set, get) => {
  /** An event that arrives while a story is being read is the newer word. */
  async function take(read: () => Promise<Story[]>): Promise<void> {
    const before = get().stories
    const loaded = await read()
    set(({ stories }) => ({
      stories: loaded.filter(({ id }) => stories[id] === before[id]).reduce(withRun, stories),
    }))
  }
  return {
    stories: {},
    loadStory: (id) => take(async () => [await api<Story>(`/api/story/${id}`)]),
    refreshStories: refresher(() => take(async () => (await api('/api/stories')).stories)),
  }
}
