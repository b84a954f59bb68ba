import type { App } from '../../../common/app.ts'
import { CATALOG } from '../../../common/models/local-catalog.ts'
import { is } from '../../../common/shape.ts'
import { deleteModel, listAll, unloadModel } from '../../models/local-models.ts'
import { cancelPull, startPull } from '../../models/pull.ts'
import type { Routes } from '../route.ts'

const WHICH = { server: is.text, model: is.text }

/** The models that the servers on this PC have installed. */
export function registerLocalModelRoutes({ host }: Routes, app: App): void {
  host('GET', '/api/localmodels', () => listAll(app))
  host('GET', '/api/localmodels/catalog', () => ({ catalog: CATALOG }))
  host('POST', '/api/localmodels/pull', WHICH, ({ body }) => startPull(app, body))
  host('POST', '/api/localmodels/cancel', { ...WHICH, id: is.text }, ({ body }) => ({
    ok: cancelPull(app, body),
  }))
  host('POST', '/api/localmodels/unload', { ...WHICH, model: is.required(is.text) }, ({ body }) =>
    unloadModel(app, body),
  )
  host('DELETE', '/api/localmodels/:name', { server: is.text }, ({ params, query, body }) =>
    deleteModel(app, { name: params.name, server: query.get('server') || body.server }),
  )
}
