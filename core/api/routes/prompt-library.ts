import type { App } from '../../../common/app.ts'
import { is } from '../../../common/shape.ts'
import { TEMPLATE_INPUT } from '../../prompt-library/fields.ts'
import type { Routes } from '../route.ts'

const USE = { values: is.orNull(is.map(is.plain)) }

export function registerPromptLibraryRoutes({ open }: Routes, { promptLibrary }: App): void {
  open('GET', '/api/prompt-library', ({ query, owner }) => {
    const first = (...names: string[]) => names.map((name) => query.get(name)).find(Boolean) ?? undefined
    const filters = {
      query: first('q', 'query'),
      scope: first('scope'),
      projectId: first('projectId', 'project_id'),
      tag: first('tag'),
      favorite: ['1', 'true'].includes(first('favorite') ?? ''),
    }
    const templates = promptLibrary.search(filters, owner)
    return { templates, items: templates }
  })

  open('POST', '/api/prompt-library', TEMPLATE_INPUT, ({ body, owner }) => promptLibrary.create(body, owner))

  open('PATCH', '/api/prompt-library/:id', TEMPLATE_INPUT, ({ params: { id }, body, owner }) =>
    promptLibrary.update(id, body, owner),
  )

  open('DELETE', '/api/prompt-library/:id', ({ params: { id }, owner }) => {
    promptLibrary.remove(id, owner)
    return { ok: true }
  })

  open('POST', '/api/prompt-library/:id/bring-back', ({ params: { id }, owner }) =>
    promptLibrary.bringBack(id, owner),
  )

  open('POST', '/api/prompt-library/:id/use', USE, ({ params: { id }, body, owner }) => ({
    ...promptLibrary.use(id, body.values ?? {}, owner),
    id,
  }))
}
