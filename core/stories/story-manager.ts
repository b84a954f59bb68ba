import type { App } from '../../common/app.ts'
import { notFound } from '../../common/errors.ts'
import { visible } from '../../common/owners.ts'
import { STORY_VIDEO, type Story } from '../../common/stories/story.ts'
import { postCard } from '../chats/notes.ts'
import { nameNewChat } from '../chats/title.ts'
import { TEXT } from '../store/forms.ts'
import { type StudyKind, StudyRuns } from '../studies/study-runs.ts'
import { dropPrivateFiles, type JoinedVideo, keepVideo } from './files.ts'
import { newStory, type StoryWish } from './new-story.ts'
import { remake, runStory } from './pipeline.ts'
import { publicView, type StoryRecord } from './record.ts'

const STORY: StudyKind<StoryRecord> = {
  noun: 'story video',
  folder: 'stories',
  unsaved: ['remakes', 'isReopened'],
  form: {
    title: '',
    topic: '',
    owner: null,
    error: null,
    note: '',
    scriptNote: '',
    voiceNote: '',
    videoFileId: null,
    scenes: [{ heading: '', narration: '', visual_prompt: TEXT, seconds: 0, status: 'pending', error: null }],
  },
  watched: true,
  pipeline: runStory,
  announce: (app, story) => app.events.emit('story.update', publicView(story)),
}

/** Story videos. `owner` is the member of an organisation who asks: nobody else's story is there for them. */
export class StoryManager extends StudyRuns<StoryRecord> {
  constructor(app: App) {
    super(app, STORY)
    app.store.watchChats({ deleted: (chatId, wasPrivate) => wasPrivate && this.#endStoriesOf(chatId) })
  }

  /** Returns at once. The story's card stands in the chat from the start, also behind an answer that still runs. */
  createStory(wish: StoryWish): Story {
    const story = this.start(newStory(this.app, wish))
    const { id: storyId, chatId, title } = story
    nameNewChat(this.app, chatId, `Story: ${title}`)
    const chat = chatId ? this.app.store.getChat(chatId) : undefined
    if (chat) postCard(this.app, chat, { type: 'story', storyId }, STORY_VIDEO, { storyId })
    return publicView(story)
  }

  /** The newest first. */
  async listStories(owner?: string): Promise<Story[]> {
    await this.loadFromDisk()
    return this.list(owner)
      .sort((one, other) => other.startedAt - one.startedAt)
      .map(publicView)
  }

  async getStory(id: string, owner?: string): Promise<Story> {
    return publicView(visible(await this.find(id), owner))
  }

  /** Returns when the scene is finished, which takes minutes; without `waits` as soon as it has begun. */
  async remakeScene(id: string, index: unknown, owner?: string, waits = true): Promise<Story> {
    const story = await this.find(id, owner)
    if (!story) throw owner ? notFound() : new Error(`No story ${id}.`)
    const scene = story.scenes.find((_, place) => String(place) === String(index))
    if (!scene) throw new Error(`Scene ${index} does not exist.`)
    const work = remake(this, story, scene)
    if (waits) await work
    return publicView(story)
  }

  async setVideo(id: string, video: JoinedVideo, owner?: string): Promise<Story> {
    const story = visible(await this.find(id), owner)
    await keepVideo(this, story, video)
    return publicView(story)
  }

  /** Nobody could see what such a story goes on to make. */
  async #endStoriesOf(chatId: string): Promise<void> {
    const stories = this.list().filter((story) => story.chatId === chatId)
    for (const story of stories) dropPrivateFiles(this.app, story)
    await Promise.all(stories.map((story) => this.remove(story)))
  }
}
