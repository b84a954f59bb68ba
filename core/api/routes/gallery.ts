import type { App } from '../../../common/app.ts'
import { found, StatusError } from '../../../common/errors.ts'
import { isGalleryKind } from '../../../common/gallery/items.ts'
import type { Owned } from '../../../common/owners.ts'
import { is, isTooDeep } from '../../../common/shape.ts'
import type { ApiRequest, Routes } from '../route.ts'

/** The gallery judges each field in its own words. */
const ITEM = {
  kind: is.anything,
  title: is.anything,
  description: is.anything,
  tags: is.anything,
  visibility: is.anything,
  body: is.anything,
}
const PUBLISH = { publish: is.flag, visibility: is.text }
const FAVOURITE = { favourite: is.flag, favorite: is.flag }
const TAGS = { tags: is.either(is.plain, is.list(is.plain)), tag: is.plain }

/** An `id` names a library item or a made file; listing, reading and deleting serve both. */
export function registerGalleryRoutes({ open }: Routes, { gallery, tenant }: App): void {
  const { generations } = gallery
  const callerOf = ({ owner, who }: Pick<ApiRequest, 'owner' | 'who'>): Owned => ({
    owner: owner ?? null,
    org: tenant?.id ?? who?.org ?? null,
  })

  open('GET', '/api/gallery', async ({ query, ...from }) => {
    const [q, kind, sort] = ['q', 'kind', 'sort'].map((name) => query.get(name) ?? undefined)
    if (isGalleryKind(kind)) return gallery.list(callerOf(from), { kind, query: q })
    const favourites = ['favourites', 'favorites'].some((name) => query.get(name) === '1')
    const [limit, offset] = ['limit', 'offset'].map((name) => Number(query.get(name) ?? undefined))
    const filters = { q, kind: kind || 'all', sort, favourites, limit, offset }
    const page = await generations.list(filters, from.owner)
    return { ...page, galleryItems: gallery.list(callerOf(from)) }
  })

  open(
    'GET',
    '/api/gallery/:id',
    async ({ params: { id }, ...from }) =>
      gallery.get(id, callerOf(from)) ?? found(await generations.get(id, from.owner)),
  )

  open('DELETE', '/api/gallery/:id', async ({ params: { id }, ...from }) => {
    if (!gallery.remove(id, callerOf(from))) found(await generations.remove(id, from.owner))
    return { ok: true, id }
  })

  open('POST', '/api/gallery/:id/favourite', FAVOURITE, async ({ params: { id }, body, owner }) =>
    found(await generations.setFavourite(id, body.favourite !== false && body.favorite !== false, owner)),
  )
  open('POST', '/api/gallery/:id/tags', TAGS, async ({ params: { id }, body, owner }) =>
    found(await generations.setTags(id, body.tags ?? body.tag, owner)),
  )
  open(
    'POST',
    '/api/gallery/:id/restore',
    async ({ params: { id }, ...from }) =>
      gallery.bringBack(id, callerOf(from)) ?? found(await generations.restore(id, from.owner)),
  )
  open('POST', '/api/gallery/:id/reuse', async ({ params: { id }, owner }) =>
    found(await generations.reuse(id, owner)),
  )

  open('POST', '/api/gallery', ITEM, ({ body, ...from }) => gallery.add(body, callerOf(from)))
  open('PATCH', '/api/gallery/:id', ITEM, ({ params: { id }, body, ...from }) =>
    gallery.update(id, body, callerOf(from)),
  )
  open('POST', '/api/gallery/:id/use', ({ params: { id }, ...from }) => gallery.use(id, callerOf(from)))
  open('POST', '/api/gallery/:id/publish', PUBLISH, ({ params: { id }, body, ...from }) =>
    gallery.publish(id, body.publish !== false && body.visibility !== 'private', callerOf(from)),
  )
  open('GET', '/api/gallery/:id/export', ({ params: { id }, ...from }) =>
    gallery.exportItem(id, callerOf(from)),
  )
  open('POST', '/api/gallery/import', { json: is.anything }, ({ body, ...from }) =>
    gallery.importItem(typeof body.json === 'string' ? readExport(body.json) : body, callerOf(from)),
  )
}

function readExport(text: string): unknown {
  try {
    const data = JSON.parse(text)
    if (!isTooDeep(data)) return data
  } catch {}
  throw new StatusError(400, 'import file is not valid JSON')
}
