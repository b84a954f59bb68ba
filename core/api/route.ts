import type { IncomingMessage } from 'node:http'
import type { WebUser } from '../../common/state.ts'
import { TENANT_ROUTES } from './tenant-routes.ts'

export type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'

/** The names that a pattern such as `/api/chats/:id/send` gives to segments of the path. */
type Params<Pattern extends string> = Pattern extends `${string}:${infer Name}/${infer Rest}`
  ? Record<Name, string> & Params<`/${Rest}`>
  : Pattern extends `${string}:${infer Name}`
    ? Record<Name, string>
    : Record<never, string>

export interface ApiRequest<P = Record<string, string>> {
  query: URLSearchParams
  /** The JSON body; `{}` when there is none. It comes from outside: check what you take from it. */
  body: any
  params: P
  /** The web user; absent for the local window. */
  who?: WebUser
  /** The web user's e-mail address when they see only what is theirs; lists and managers take it as the owner. */
  owner?: string
  req: IncomingMessage
}

/** Answered with a file, or with text or bytes; anything else is answered as JSON. */
export interface FileReply {
  file: string
  type: string
  /** The file name that the browser shows. */
  name: string
  /** They win over the usual ones. */
  headers?: Record<string, string>
}

export interface RawReply {
  raw: string | Uint8Array
  type: string
  headers?: Record<string, string>
}

export type Handler<P = Record<string, string>> = (request: ApiRequest<P>) => unknown

/** Adds a route. The first one that fits a request answers it, so the order of registration counts. */
export type Route = <Pattern extends string>(
  method: Method,
  pattern: Pattern,
  handler: Handler<Params<Pattern>>,
) => void

export interface RouteRecord {
  method: string
  matcher: RegExp
  keys: string[]
  handler: Handler<any>
  /** Members of an organisation may call it. */
  tenant: boolean
}

export function routeRecord(method: Method, pattern: string, handler: Handler<any>): RouteRecord {
  const keys: string[] = []
  const matcher = pattern.replace(/[.*+?^${}()|[\]\\]/g, '\\$&').replace(/:(\w+)/g, (_, name) => {
    keys.push(name)
    return '([^/]+)'
  })
  return {
    method,
    matcher: new RegExp(`^${matcher}$`),
    keys,
    handler,
    tenant: TENANT_ROUTES.has(`${method} ${pattern}`),
  }
}
