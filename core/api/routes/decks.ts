import { join, parse } from 'node:path'
import type { App } from '../../../common/app.ts'
import type { Deck } from '../../../common/decks.ts'
import { visible } from '../../../common/owners.ts'
import { is } from '../../../common/shape.ts'
import type { WebUser } from '../../../common/state.ts'
import { saveToDownloads } from '../../export/downloads.ts'
import type { Routes } from '../route.ts'

const DECK = {
  title: is.plain,
  audience: is.plain,
  goal: is.plain,
  theme: is.plain,
  slides: is.anything,
  source: is.anything,
}
const DECK_OR_REQUEST = {
  ...DECK,
  slideCount: is.plain,
  slide_count: is.plain,
  sourceText: is.plain,
  sourceChatId: is.plain,
  sourceFileId: is.plain,
}

export function registerDeckRoutes({ open }: Routes, app: App): void {
  const { decks } = app

  open('GET', '/api/decks', async ({ owner }) => ({ decks: await decks.list(owner) }))
  open('POST', '/api/decks', DECK_OR_REQUEST, ({ body, owner }) =>
    body.slides ? decks.create(body, owner) : decks.generate(body, owner),
  )
  open('GET', '/api/decks/:id', ({ params, owner }) => visible(decks.get(params.id), owner))
  open('PATCH', '/api/decks/:id', DECK, ({ params, body, owner }) =>
    visible(decks.update(params.id, body, owner), owner),
  )
  open('DELETE', '/api/decks/:id', ({ params, owner }) => ({ ok: decks.remove(params.id, owner) }))
  open('POST', '/api/decks/:id/bring-back', ({ params, owner }) => decks.bringBack(params.id, owner))
  open('POST', '/api/decks/:id/export', ({ params, owner, who }) =>
    exportDeck(app, visible(decks.get(params.id), owner), who),
  )
}

/** `path` is for opening the file on this PC. An upload's own has no extension, and no program would take it. */
async function exportDeck(app: App, deck: Deck, who?: WebUser) {
  const { meta, buffer } = await app.decks.exportFile(deck, who?.user)
  const reply = { file: meta, url: `/api/files/${meta.id}` }
  if (who) return reply
  const { name, ext } = parse(meta.name)
  return {
    ...reply,
    path: await saveToDownloads(app, name, ext, buffer, join(app.store.dir, 'decks', 'exports')),
  }
}
