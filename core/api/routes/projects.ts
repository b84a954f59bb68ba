import type { App } from '../../../common/app.ts'
import { PROJECT_INPUT } from '../../projects/projects.ts'
import type { Route } from '../route.ts'

export function registerProjectRoutes(route: Route, { projects }: App): void {
  route('GET', '/api/projects', ({ who }) => ({ projects: projects.list(who) }))

  route('POST', '/api/projects', PROJECT_INPUT, ({ body, who }) => projects.create(who, body))

  route('PATCH', '/api/projects/:id', PROJECT_INPUT, ({ params, body, who }) =>
    projects.update(params.id, who, body),
  )

  route('DELETE', '/api/projects/:id', ({ params, who }) => {
    projects.remove(params.id, who)
    return { ok: true }
  })
}
