import type { WayOfSending } from '../../slots/composer.ts'
import { waitsForNetwork } from '../../store/outbox.ts'

/** Without a network, a message to a model outside this PC waits in the outbox. */
export const intoOutbox: WayOfSending = {
  takes: ({ chatId }, state) => waitsForNetwork(state, chatId),

  async send({ chatId, text, attachmentIds, options: { toolsOn, verify } }, { enqueueOutbox, toast }) {
    await enqueueOutbox('chat-send', chatId, {
      text,
      attachmentIds,
      toolsOn,
      verify,
    })
    toast('Queued. It will send when you are back online.', 'ok')
  },
}
