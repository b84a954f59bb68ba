import type { App } from '../../../common/app.ts'
import { notFound } from '../../../common/errors.ts'
import { is } from '../../../common/shape.ts'
import { loadAnnotations, saveAnnotations } from '../../store/annotations.ts'
import { summarizeAnnotations } from '../../uploads/annotation-text.ts'
import type { Routes } from '../route.ts'

const MARKS = { annotations: is.anything, annotation: is.anything }

export function registerAnnotationRoutes({ open }: Routes, app: App): void {
  const { store } = app

  /** The marks of an upload; a list replaces them first. */
  function marksOf(fileId: string, list?: unknown) {
    if (!store.fileMeta(fileId)) throw notFound()
    const annotations = list == null ? loadAnnotations(store, fileId) : saveAnnotations(store, fileId, list)
    return { annotations, count: annotations.length, fileId }
  }

  function announced(fileId: string, list: unknown) {
    const reply = marksOf(fileId, list)
    app.events.emit('file.annotated', { fileId, count: reply.count })
    return reply
  }

  open('GET', '/api/files/:id/annotations', ({ params }) => marksOf(params.id))

  open('POST', '/api/files/:id/annotations', MARKS, ({ params, body }) =>
    announced(params.id, body.annotations ?? (body.annotation == null ? [] : [body.annotation])),
  )

  open('POST', '/api/files/:id/annotate-export', MARKS, ({ params, body }) => {
    const reply = announced(params.id, body.annotations)
    return { summary: summarizeAnnotations(reply.annotations), ...reply }
  })
}
