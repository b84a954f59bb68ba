import type { App } from '../../../common/app.ts'
import type { FolderRecord } from '../../../common/folders.ts'
import type { WebUser } from '../../../common/state.ts'
import { FOLDER_INPUT } from '../../folders/folders.ts'
import type { Routes } from '../route.ts'

export function registerFolderRoutes({ open }: Routes, { folders, events }: App): void {
  const announce = (who: WebUser | undefined, change: { folder: FolderRecord } | { deleted: string }) =>
    events.emit('folders', { folders: folders.list(who), owner: who?.user ?? null, ...change })

  function announced(who: WebUser | undefined, folder: FolderRecord): FolderRecord {
    announce(who, { folder })
    return folder
  }

  open('GET', '/api/folders', ({ who }) => ({ folders: folders.list(who) }))

  open('POST', '/api/folders', FOLDER_INPUT, ({ body, who }) => announced(who, folders.create(who, body)))

  open('PATCH', '/api/folders/:id', FOLDER_INPUT, ({ params, body, who }) =>
    announced(who, folders.update(params.id, who, body)),
  )

  open('POST', '/api/folders/:id/move', FOLDER_INPUT, ({ params, body, who }) =>
    announced(who, folders.update(params.id, who, body)),
  )

  open('DELETE', '/api/folders/:id', async ({ params, who }) => {
    const { id, unfiled } = await folders.remove(params.id, who)
    announce(who, { deleted: id })
    const owner = who?.user ?? unfiled[0]?.owner
    if (unfiled.length) events.emit('chats.bulk', { metas: unfiled, deleted: [], ...(owner && { owner }) })
    return { ok: true }
  })
}
