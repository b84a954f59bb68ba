import type { App } from '../../../common/app.ts'
import type { ConnectorCatalog } from '../../../common/connectors.ts'
import { StatusError } from '../../../common/errors.ts'
import { is } from '../../../common/shape.ts'
import { catalogForTenant, MCP_CATALOG_VERSION, MCP_CATEGORIES } from '../../connectors/catalog.ts'
import type { Routes } from '../route.ts'

export function registerConnectorRoutes({ host, open }: Routes, app: App): void {
  const { mcp } = app

  open('POST', '/api/mcp/:id/connect', ({ params }) => mcp.connect(params.id))
  open('POST', '/api/mcp/:id/signout', async ({ params }) => {
    await mcp.signOut(params.id)
    return mcp.status()
  })
  open('POST', '/api/mcp/:id/probe', ({ params }) => mcp.probe(params.id))
  open('POST', '/api/mcp/:id/health-check', ({ params }) => mcp.probe(params.id))
  open('GET', '/api/mcp/health', () => ({ health: mcp.healthMap(), status: mcp.status() }))

  open('GET', '/api/mcp/catalog', ({ who }): ConnectorCatalog => {
    const web = !!(who?.scoped || app.tenant)
    return { version: MCP_CATALOG_VERSION, categories: MCP_CATEGORIES, entries: catalogForTenant(web), web }
  })
  open('POST', '/api/mcp/catalog/install', { id: is.text, key: is.text }, ({ body }) => {
    if (!body.id) throw new StatusError(400, 'id is required')
    return mcp.installFromCatalog(body.id, body.key)
  })

  host('POST', '/api/vault/import', { overwrite: is.flag }, ({ body }) => app.importVault!(body))
}
