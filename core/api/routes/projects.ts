import type { App } from '../../../common/app.ts'
import { PROJECT_INPUT } from '../../projects/projects.ts'
import type { Routes } from '../route.ts'

export function registerProjectRoutes({ open }: Routes, { projects }: App): void {
  open('GET', '/api/projects', ({ who }) => ({ projects: projects.list(who) }))

  open('POST', '/api/projects', PROJECT_INPUT, ({ body, who }) => projects.create(who, body))

  open('PATCH', '/api/projects/:id', PROJECT_INPUT, ({ params, body, who }) =>
    projects.update(params.id, who, body),
  )

  open('DELETE', '/api/projects/:id', ({ params, who }) => {
    projects.remove(params.id, who)
    return { ok: true }
  })
}
