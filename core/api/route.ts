import type { IncomingMessage } from 'node:http'
import { type Fields, is, type RecordOf, type Shape } from '../../common/shape.ts'
import type { WebUser } from '../../common/state.ts'

export type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'

/** The names that a pattern such as `/api/chats/:id/send` gives to segments of the path. */
type Params<Pattern extends string> = Pattern extends `${string}:${infer Name}/${infer Rest}`
  ? Record<Name, string> & Params<`/${Rest}`>
  : Pattern extends `${string}:${infer Name}`
    ? Record<Name, string>
    : Record<never, string>

export interface ApiRequest<P = Record<string, string>, Body = Record<string, unknown>> {
  query: URLSearchParams
  /** The JSON body; `{}` when there is none. */
  body: Body
  params: P
  /** The web user; absent for the local window. */
  who?: WebUser
  /** The web user's e-mail address when they see only what is theirs; lists and managers take it as the owner. */
  owner?: string
  req: IncomingMessage
}

/** What a handler returns is answered as JSON, unless that is a `fileReply` or a `rawReply`. */
type Handler<P = Record<string, string>, Body = Record<string, unknown>> = (
  request: ApiRequest<P, Body>,
) => unknown

/**
 * Adds a route. The first one that fits a request answers it, so the order of registration counts.
 *
 * A route that reads its body names the fields. One of another kind is answered with 400 and a sentence
 * before the handler runs, and `body` has their types:
 *
 *     open('POST', '/api/notes', { text: is.required(is.text), tags: is.list(is.text) }, ({ body }) => …)
 */
interface AddRoute {
  <Pattern extends string>(method: Method, pattern: Pattern, handler: Handler<Params<Pattern>>): void
  <Pattern extends string, F extends Fields>(
    method: Method,
    pattern: Pattern,
    fields: F,
    handler: Handler<Params<Pattern>, RecordOf<F>>,
  ): void
}

export interface Routes {
  /** Members of an organisation may call it, too. */
  open: AddRoute
  /** For the host alone. */
  host: AddRoute
}

export interface RouteRecord {
  method: string
  pattern: string
  matcher: RegExp
  keys: string[]
  body: Shape
  handler: Handler<any, any>
  /** Members of an organisation may call it. */
  tenant: boolean
}

export type RouteEnd = [handler: Handler<any, any>] | [fields: Fields, handler: Handler<any, any>]

export function routeRecord(tenant: boolean, method: Method, pattern: string, end: RouteEnd): RouteRecord {
  const [fields, handler] = end.length === 2 ? end : [{}, ...end]
  const keys: string[] = []
  const matcher = pattern.replace(/[.*+?^${}()|[\]\\]/g, '\\$&').replace(/:(\w+)/g, (_, name) => {
    keys.push(name)
    return '([^/]+)'
  })
  return {
    method,
    pattern,
    matcher: new RegExp(`^${matcher}$`),
    keys,
    body: is.record(fields),
    handler,
    tenant,
  }
}
