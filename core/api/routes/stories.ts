import type { App } from '../../../common/app.ts'
import { is } from '../../../common/shape.ts'
import type { Route } from '../route.ts'

const text = is.orNull(is.text)
const { plain } = is

const WISH = {
  topic: text,
  sourceText: text,
  fromChat: plain,
  targetSeconds: plain,
  voice: plain,
  captions: plain,
  chatId: text,
}

export function registerStoryRoutes(route: Route, { stories }: App): void {
  route('POST', '/api/story', WISH, ({ body, who }) => stories.createStory({ ...body, owner: who?.user }))
  route('GET', '/api/stories', async ({ owner }) => ({ stories: await stories.listStories(owner) }))
  route('GET', '/api/story/:id', ({ params, owner }) => stories.getStory(params.id, owner))
  route('POST', '/api/story/:id/remake-scene', { index: plain, wait: is.flag }, ({ params, body, owner }) =>
    stories.remakeScene(params.id, body.index, owner, body.wait),
  )
  route('POST', '/api/story/:id/video', { fileId: is.text, cut: is.text }, ({ params, body, owner }) =>
    stories.setVideo(params.id, { fileId: body.fileId ?? '', cut: body.cut ?? '' }, owner),
  )
}
