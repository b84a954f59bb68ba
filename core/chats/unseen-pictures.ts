import type { ModelMessage } from '../../common/models/models.ts'
import type { Sink } from '../../common/tools.ts'
import type { Talk } from '../context/talk.ts'
import { beginsTurn } from '../models/origins.ts'
import { countPictures } from '../models/pictures.ts'

const picturesAsked = (messages: ModelMessage[]) => countPictures(messages.filter(beginsTurn).slice(-1))

/** Tells the person when the question had more pictures than the model's window has room for. */
export const tellingUnseenPictures = (sink: Sink, { memory }: Talk): Sink => ({
  ...sink,
  recordModelCall({ step }) {
    if (step > 0 || !memory.sent) return
    const all = picturesAsked(memory.sent.of)
    const seen = picturesAsked(memory.sent.as)
    if (seen < all)
      sink.addPart({
        type: 'text',
        text: `*This model has seen ${seen} of the ${all} pictures: it has no room for more.*`,
      })
  },
})
