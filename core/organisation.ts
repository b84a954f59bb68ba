import { join } from 'node:path'
import type { App } from '../common/app.ts'
import { createHandler } from './api/handler.ts'
import type { Bridge } from './bridge.ts'
import { becomePresent, shutDown, startFeatures } from './lifecycle.ts'
import { addManagers } from './managers.ts'
import { organisationStatus } from './status.ts'
import { Store } from './store/store.ts'
import { assertPublicUrl } from './system/addresses.ts'
import { guardProxy } from './system/guard-proxy.ts'
import { publicAddress } from './web-mode/organisations.ts'

/** The id becomes a folder. */
export const isOrganisationId = (id: string) => /^[a-z0-9][a-z0-9-]{0,40}$/.test(id)

export const organisationFolder = (host: App, id: string) => join(host.store.dir, 'tenants', id)

/** Builds the restricted application of one organisation; web mode hands it requests. */
export function createTenantApp(host: App, { id, name }: { id: string; name?: string }): App {
  if (!isOrganisationId(id)) throw new Error(`Bad organization id: ${id}`)
  const dir = organisationFolder(host, id)
  const { distDir, dev } = host
  const app = {
    bridge: restrictedBridge(host.bridge),
    distDir,
    dev,
    tenant: { id, name: name || id },
    host,
    get baseUrl() {
      return publicAddress(host)
    },
  } as App
  app.store = new Store(dir, host.bridge.crypt, { tenant: true })
  addManagers(app)
  app.hostOpenRouterKey = () => host.store.getSecret('openrouterKey')
  app.downloadsDir = join(dir, 'exports')
  app.status = () => organisationStatus(app)
  app.handle = createHandler(app)
  app.shutdown = () => shutDown(app)
  startFeatures(app)
  becomePresent(app)
  return app
}

const refuse = (text: string) => async () => {
  throw new Error(text)
}

/** Pages open only at public addresses, and nothing of this PC's desktop is lent. */
function restrictedBridge({ renderPage, printPdf, crypt }: Bridge): Bridge {
  return {
    renderPage:
      renderPage &&
      (async (url, options) => {
        await assertPublicUrl(url)
        // The first address is not the last: redirects, frames and scripts take the proxy too.
        return renderPage(url, { ...options, proxy: await guardProxy() })
      }),
    printPdf: printPdf
      ? async (html, options) => printPdf(html, { ...options, proxy: await guardProxy() })
      : refuse('PDF is not available here.'),
    captureScreen: refuse('Screen capture is not available here.'),
    clipboardRead: refuse('The clipboard is not available here.'),
    clipboardWrite: refuse('The clipboard is not available here.'),
    openExternal: async () => {},
    openPath: async () => 'Opening files is not available here.',
    crypt,
  }
}
