import type { App } from '../../../common/app.ts'
import { ENGINES, MEDIA_SIZES } from '../../../common/media/formats.ts'
import { is } from '../../../common/shape.ts'
import { mediaJob, startMedia } from '../../media/chat-requests.ts'
import { directMedia, retryDirectMedia } from '../../media/direct.ts'
import { editMedia, retryEdit } from '../../media/edits.ts'
import { mediaStatus, tokenHash } from '../../media/runner.ts'
import type { Routes } from '../route.ts'

const text = is.orNull(is.text)
const { plain } = is

const REQUEST = {
  chatId: text,
  kind: plain,
  description: text,
  size: plain,
  aspect: plain,
  longEdge: plain,
  seconds: plain,
  style: plain,
  engine: plain,
}
const DIRECT = { chatId: text, text, kind: text, attachmentIds: is.orNull(is.list(is.text)) }
const RETRY = { chatId: text, messageId: text, msgId: text }
const EDIT = {
  chatId: text,
  sourceFileId: text,
  source_file_id: text,
  maskFileId: text,
  instruction: text,
  keep: text,
  variations: plain,
  strength: is.orNull(is.either(is.text, is.number)),
  aspect: plain,
}

export function registerMediaRoutes({ host }: Routes, app: App): void {
  host('GET', '/api/media/queue', ({ owner }) => app.mediaJobs?.snapshot(owner) ?? { jobs: [], queue: null })

  host('GET', '/api/media/status', async () => ({
    ...(await mediaStatus(app)),
    labels: ENGINES,
    sizes: Object.keys(MEDIA_SIZES),
  }))
  host('GET', '/api/media/pairing', () => ({ tokenHash: tokenHash(app) }))

  host('POST', '/api/media', REQUEST, ({ body }) => startMedia(app, body))
  host('GET', '/api/media/jobs/:id', ({ params }) => mediaJob(app, params.id))

  host('POST', '/api/media/direct', DIRECT, ({ body }) => directMedia(app, body))
  host('POST', '/api/media/direct/retry', RETRY, ({ body }) =>
    retryDirectMedia(app, body.chatId, body.messageId || body.msgId),
  )

  host('POST', '/api/media/edit', EDIT, ({ body, owner }) => {
    const { chatId, maskFileId, instruction, keep, variations, strength, aspect } = body
    const sourceFileId = body.sourceFileId || body.source_file_id
    const wish = { instruction, keep, variations, strength, aspect }
    return editMedia(app, { chatId, sourceFileId, maskFileId, owner, ...wish })
  })
  host('POST', '/api/media/edit/retry', RETRY, ({ body, owner }) =>
    retryEdit(app, body.chatId, body.messageId || body.msgId, owner),
  )
}
