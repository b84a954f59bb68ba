import type { App } from '../../../common/app.ts'
import type { Routes } from '../route.ts'

export function registerSearchRoute({ open }: Routes, { search }: App): void {
  open('GET', '/api/search', ({ query, owner }) => {
    const options = { type: query.get('type'), limit: Number(query.get('limit')), owner }
    return search.find(query.get('q') ?? '', options)
  })
}
