import type { App } from '../../../common/app.ts'
import { is } from '../../../common/shape.ts'
import type { ShownSite, Site } from '../../../common/sites.ts'
import { slugify } from '../../sites/slug.ts'
import { rawReply } from '../reply.ts'
import type { Routes } from '../route.ts'
import { previewUrl, SITE_CSP } from '../site-preview.ts'

const NEW_SITE = {
  name: is.plain,
  goal: is.plain,
  template: is.plain,
  color: is.plain,
  pages: is.orNull(is.list(is.text)),
  instruction: is.plain,
  owner: is.orNull(is.text),
}
const WISH = { instruction: is.plain, text: is.plain }
const TEXT_EDIT = { path: is.plain, content: is.plain, html: is.plain }

const shown = (site: Site): ShownSite => ({ ...site, previewUrl: previewUrl(site) })

export function registerSiteRoutes({ open }: Routes, app: App): void {
  const { sites } = app

  open('GET', '/api/sites', ({ owner }) => ({ sites: sites.list(owner).map(shown) }))
  open('POST', '/api/sites', NEW_SITE, async ({ body, who }) =>
    shown(await sites.create({ ...body, owner: who?.user ?? body.owner })),
  )
  open('GET', '/api/sites/:id', ({ params, owner }) => shown(sites.find(params.id, owner)))
  open('POST', '/api/sites/:id/update', WISH, async ({ params, body, owner }) =>
    shown(await sites.update(params.id, { instruction: body.instruction || body.text, owner })),
  )
  open('POST', '/api/sites/:id/restore', { version: is.plain }, ({ params, body, owner }) =>
    shown(sites.restore(params.id, body.version, owner)),
  )
  open('POST', '/api/sites/:id/text-edit', TEXT_EDIT, ({ params, body, owner }) =>
    shown(sites.applyTextEdit(params.id, { filePath: body.path, content: body.content || body.html, owner })),
  )
  open('GET', '/api/sites/:id/export', ({ params, query, owner }) =>
    download(app, sites.find(params.id, owner), query.get('format')),
  )
  open('POST', '/api/sites/:id/publish', ({ params, owner }) => sites.publish(params.id, owner))
  open('POST', '/api/sites/:id/bring-back', ({ params, owner }) => shown(sites.bringBack(params.id, owner)))
  open('DELETE', '/api/sites/:id', ({ params, owner }) => ({ ok: sites.remove(params.id, owner) }))
}

function download({ sites }: App, { id, name }: Site, format: string | null) {
  const savedAs = (ending: string) => ({
    'Content-Disposition': `attachment; filename="${slugify(name)}${ending}"`,
  })
  if (format === 'zip') {
    return rawReply({ raw: sites.exportZip(id), type: 'application/zip', headers: savedAs('.zip') })
  }
  const headers = { ...savedAs('.html'), 'Content-Security-Policy': `${SITE_CSP}; sandbox` }
  return rawReply({ raw: sites.exportHtml(id), type: 'text/html; charset=utf-8', headers })
}
