import type { App } from '../../../common/app.ts'
import { found } from '../../../common/errors.ts'
import type { FileMeta } from '../../../common/files.ts'
import { PDF_TEXT } from '../../documents/reader-tasks.ts'
import { readInWorker } from '../../system/reader.ts'
import { readAttachmentText } from '../../uploads/uploads.ts'
import type { Routes } from '../route.ts'

/** Stands before the text of each page of a PDF. */
const PAGE_MARK = /--- page \d+ ---\n/

export function registerFilePageRoutes({ open }: Routes, app: App): void {
  const { store } = app

  const pagesOf = async (id: string) => ((await readAttachmentText(store, id)) ?? '').split(PAGE_MARK)

  const countPages = async ({ id, kind }: FileMeta): Promise<number> => {
    if (kind !== 'pdf') return 1
    const marked = (await pagesOf(id)).length - 1
    // A scan has pages, but no text.
    return (
      marked || (await readInWorker(PDF_TEXT, store.getPrivateFile(id)?.buffer ?? store.filePath(id))).length
    )
  }

  const findFile = (id: string) => found(store.fileMeta(id))

  open('GET', '/api/files/:id/pages', async ({ params }) => {
    const pages = await countPages(findFile(params.id)).catch(() => 1)
    return { pages: pages || 1, fileId: params.id }
  })

  open('GET', '/api/files/:id/page/:n', async ({ params }) => {
    findFile(params.id)
    const page = Math.max(1, Math.floor(Number(params.n)) || 1)
    return { page, text: (await pagesOf(params.id))[page] ?? '', fileId: params.id }
  })
}
