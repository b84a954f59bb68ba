import type { App } from '../../../common/app.ts'
import { is } from '../../../common/shape.ts'
import type { Routes } from '../route.ts'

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

export function registerStoryRoutes({ open }: Routes, { stories }: App): void {
  open('POST', '/api/story', WISH, ({ body, who }) => stories.createStory({ ...body, owner: who?.user }))
  open('GET', '/api/stories', async ({ owner }) => ({ stories: await stories.listStories(owner) }))
  open('GET', '/api/story/:id', ({ params, owner }) => stories.getStory(params.id, owner))
  open('POST', '/api/story/:id/remake-scene', { index: plain, wait: is.flag }, ({ params, body, owner }) =>
    stories.remakeScene(params.id, body.index, owner, body.wait),
  )
  open('POST', '/api/story/:id/video', { fileId: is.text, cut: is.text }, ({ params, body, owner }) =>
    stories.setVideo(params.id, { fileId: body.fileId ?? '', cut: body.cut ?? '' }, owner),
  )
}
