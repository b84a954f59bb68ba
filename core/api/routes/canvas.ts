import type { App } from '../../../common/app.ts'
import { fileNameOf } from '../../../common/files.ts'
import { is } from '../../../common/shape.ts'
import { forWindows } from '../../canvas/canvas-manager.ts'
import { saveToDownloads } from '../../export/downloads.ts'
import { rawReply } from '../reply.ts'
import type { Routes } from '../route.ts'

/** The bodies of cards name no fields: the manager makes a sound card of anything. */
export function registerCanvasRoutes({ open }: Routes, app: App): void {
  const { canvas } = app

  open('GET', '/api/chats/:id/canvas', ({ params, who }) => forWindows(canvas.load(params.id, who?.user)))
  open('POST', '/api/chats/:id/canvas/cards', ({ params, body, who }) =>
    canvas.createCard(params.id, body, who?.user),
  )
  open('PATCH', '/api/chats/:id/canvas/cards/:cardId', ({ params, body, who }) =>
    canvas.updateCard(params.id, params.cardId, body, who?.user),
  )
  open('DELETE', '/api/chats/:id/canvas/cards/:cardId', ({ params, who }) =>
    canvas.deleteCard(params.id, params.cardId, who?.user),
  )
  open('POST', '/api/chats/:id/canvas/cards/:cardId/bring-back', ({ params, who }) =>
    canvas.bringBack(params.id, params.cardId, who?.user),
  )
  open('POST', '/api/chats/:id/canvas/pin-message', ({ params, body, who }) =>
    canvas.pinMessage(params.id, body, who?.user),
  )
  open('POST', '/api/chats/:id/canvas/context', ({ params, body, who }) =>
    canvas.setContextEnabled(params.id, body.enabled !== false, who?.user),
  )
  open('POST', '/api/chats/:id/canvas/export', { timezone: is.plain }, async ({ params, body, who }) => {
    const raw = canvas.exportMarkdown(params.id, who?.user, body.timezone)
    if (who?.scoped || app.tenant) return rawReply({ raw, type: 'text/markdown; charset=utf-8' })
    const name = fileNameOf(`${app.store.getChat(params.id)?.title || 'chat'} canvas`, 'canvas')
    return { path: await saveToDownloads(app, name, '.md', raw), raw }
  })
}
