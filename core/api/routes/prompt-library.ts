import type { App } from '../../../common/app.ts'
import { is } from '../../../common/shape.ts'
import { TEMPLATE_INPUT } from '../../prompt-library/fields.ts'
import type { Route } from '../route.ts'

const USE = { values: is.orNull(is.map(is.plain)) }

export function registerPromptLibraryRoutes(route: Route, { promptLibrary }: App): void {
  route('GET', '/api/prompt-library', ({ query, owner }) => {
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

  route('POST', '/api/prompt-library', TEMPLATE_INPUT, ({ body, owner }) => promptLibrary.create(body, owner))

  route('PATCH', '/api/prompt-library/:id', TEMPLATE_INPUT, ({ params: { id }, body, owner }) =>
    promptLibrary.update(id, body, owner),
  )

  route('DELETE', '/api/prompt-library/:id', ({ params: { id }, owner }) => {
    promptLibrary.remove(id, owner)
    return { ok: true }
  })

  route('POST', '/api/prompt-library/:id/bring-back', ({ params: { id }, owner }) =>
    promptLibrary.bringBack(id, owner),
  )

  route('POST', '/api/prompt-library/:id/use', USE, ({ params: { id }, body, owner }) => ({
    ...promptLibrary.use(id, body.values ?? {}, owner),
    id,
  }))
}
