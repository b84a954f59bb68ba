import sharp from 'sharp'
import type { App } from '../../../common/app.ts'
import type { MessagePart } from '../../../common/chats/messages.ts'
import { saveUpload } from '../../../core/uploads/uploads.ts'

export const picture = (background = 'teal') =>
  sharp({ create: { width: 64, height: 48, channels: 3, background } })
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
      } as unknown as MessagePart,
    ],
    model: chat.model,
    createdAt: Date.now(),
    status: 'done',
    mediaDirect: { prompt, original: 'my words' },
  })
  store.saveChat(chat, true)
  return { file, chat }
}
