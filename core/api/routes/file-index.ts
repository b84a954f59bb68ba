import type { App } from '../../../common/app.ts'
import { StatusError } from '../../../common/errors.ts'
import { is } from '../../../common/shape.ts'
import type { FileFilter } from '../../file-index/ranking.ts'
import type { Routes } from '../route.ts'

/** Before the routes of uploads, which would take "search" and "recent" for ids. */
export function registerFileIndexRoutes({ host }: Routes, app: App): void {
  function index() {
    if (!app.fileIndex) throw new StatusError(503, 'Find Files is not available here.')
    return app.fileIndex
  }

  host('GET', '/api/files/search', ({ query }) => index().search(query.get('q') ?? '', filterOf(query)))
  host('GET', '/api/files/recent', ({ query }) => index().recent(filterOf(query)))
  host('GET', '/api/files/index/status', () => index().status())
  host('POST', '/api/files/index/rebuild', () => index().startBackground())
  host('POST', '/api/files/index/stop', () => index().stop())
  host('POST', '/api/files/index/roots', { roots: is.list(is.text) }, ({ body }) =>
    index().setRoots(body.roots ?? []),
  )
  host('POST', '/api/files/index/exclude', { path: is.text }, ({ body }) => index().exclude(body.path ?? ''))
}

const filterOf = (query: URLSearchParams): FileFilter => ({
  kind: query.get('kind'),
  root: query.get('root'),
  since: Number(query.get('since')),
  limit: Number(query.get('limit')),
})
