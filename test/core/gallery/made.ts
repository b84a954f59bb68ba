import sharp from 'sharp'
import type { App } from '../../../common/app.ts'
import { mediaSettings } from '../../../common/media/choices.ts'
import { saveUpload } from '../../../core/uploads/uploads.ts'

export const picture = () =>
  sharp({ create: { width: 64, height: 48, channels: 3, background: 'teal' } })
    .png()
    .toBuffer()

/** Leaves a photo in a new chat, as a request to the media PC does. */
export async function madePhoto({ store }: App, name: string, prompt: string, owner?: string) {
  const file = await saveUpload(store, name, 'image/png', await picture())
  const chat = store.createChat(store.settings.chatModel, owner)
  chat.messages.push({
    id: 'm_photo',
    role: 'assistant',
    parts: [
      {
        type: 'media',
        file,
        kind: 'photo',
        engine: 'Painter',
        width: 64,
        height: 48,
      },
    ],
    model: chat.model,
    createdAt: Date.now(),
    status: 'done',
    mediaDirect: { ...mediaSettings(), prompt, original: 'my words', by: 'your words', retryCount: 0 },
  })
  store.saveChat(chat, true)
  return { file, chat }
}
