import type { App } from '../../../common/app.ts'
import type { Route } from '../route.ts'

export function registerSearchRoute(route: Route, { search }: App): void {
  route('GET', '/api/search', ({ query, owner }) => {
    const options = { type: query.get('type'), limit: Number(query.get('limit')), owner }
    return search.find(query.get('q') ?? '', options)
  })
}
