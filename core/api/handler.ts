import type { IncomingMessage, ServerResponse } from 'node:http'
import type { App } from '../../common/app.ts'
import { notFound, StatusError } from '../../common/errors.ts'
import type { WebUser } from '../../common/state.ts'
import { errorText } from '../../common/text.ts'
import { json } from './body.ts'
import { sendInterface } from './interface-files.ts'
import { errorStatus, reply, send, shutIn } from './reply.ts'
import { type Route, type RouteRecord, routeRecord } from './route.ts'
import { registerAccountRoutes } from './routes/accounts.ts'
import { registerBookmarkRoutes } from './routes/bookmarks.ts'
import { registerChatRoutes } from './routes/chats.ts'
import { registerCitationRoutes } from './routes/citations.ts'
import { registerExportRoutes } from './routes/export.ts'
import { registerFilePageRoutes } from './routes/file-pages.ts'
import { registerLocalModelRoutes } from './routes/local-models.ts'
import { registerLocalServiceRoutes } from './routes/local-services.ts'
import { registerOutboxRoutes } from './routes/outbox.ts'
import { registerRecoveryRoutes } from './routes/recovery.ts'
import { registerSettingsRoutes } from './routes/settings.ts'
import { registerStateRoutes } from './routes/state.ts'
import { registerLoadRoute, registerOpenRoute } from './routes/system.ts'
import { registerToolRoutes } from './routes/tools.ts'
import { registerTurnRoutes } from './routes/turns.ts'
import { registerUploadRoutes } from './routes/uploads.ts'
import { eventFilter, guard } from './scope.ts'
import { finishSignIn } from './sign-in-pages.ts'

/** Answers one request of the local window (no web user) or of a signed-in web user. */
export type RequestHandler = (
  req: IncomingMessage,
  res: ServerResponse,
  url: URL,
  who?: WebUser,
) => Promise<void>

declare module '../../common/app.ts' {
  interface App {
    handle: RequestHandler
  }
}

/** The order in which routes are tried: the first one that fits a request answers it. */
const FAMILIES: ((route: Route, app: App) => void)[] = [
  registerStateRoutes,
  registerSettingsRoutes,
  registerChatRoutes,
  registerBookmarkRoutes,
  registerExportRoutes,
  registerTurnRoutes,
  registerUploadRoutes,
  registerFilePageRoutes,
  registerCitationRoutes,
  registerToolRoutes,
  registerRecoveryRoutes,
  registerLoadRoute,
  registerOutboxRoutes,
  registerAccountRoutes,
  registerLocalModelRoutes,
  registerLocalServiceRoutes,
  registerOpenRoute,
]

export function createHandler(app: App): RequestHandler {
  const routes: RouteRecord[] = []
  const route: Route = (method, pattern, handler) => routes.push(routeRecord(method, pattern, handler))
  for (const register of FAMILIES) register(route, app)

  return async (req, res, url, who) => {
    try {
      if (url.pathname.startsWith('/oauth/') && (await finishSignIn(app, res, url))) return
      if (!url.pathname.startsWith('/api/')) return await sendInterface(res, app.distDir, url.pathname)
      shutIn(res)
      if (url.pathname === '/api/events') {
        return app.events.attach(res, who?.scoped ? eventFilter(app, who.user) : undefined)
      }
      await reply(req, res, await callRoute(app, routes, req, url, who))
    } catch (error) {
      if (res.headersSent) res.destroy()
      else send(res, errorStatus(error), { error: errorText(error) })
    }
  }
}

async function callRoute(app: App, routes: RouteRecord[], req: IncomingMessage, url: URL, who?: WebUser) {
  const found = routes.find((route) => route.method === req.method && route.matcher.test(url.pathname))
  if (!found) throw new StatusError(404, 'no route')
  if (who?.scoped && !found.tenant) throw new StatusError(403, 'This is only available on the host PC.')

  const segments = found.matcher.exec(url.pathname)!.slice(1).map(decodeURIComponent)
  const params = Object.fromEntries(found.keys.map((key, index) => [key, segments[index]]))
  if (!Object.entries(params).every(([key, value]) => fits(key, value))) throw notFound()

  // An upload is read by its route as it arrives.
  const body = req.method === 'GET' || url.pathname === '/api/upload' ? {} : await json(req)
  if (who?.scoped) guard(app, url.pathname, params, body, who)
  const owner = who?.scoped ? who.user : undefined
  return found.handler({ query: url.searchParams, body, params, who, owner, req })
}

const ID = /^[\w-]{1,128}$/
/** Parameters that name something outside the program. */
const OTHER_NAMES: Record<string, RegExp> = {
  owner: /^(?!\.\.?$)[\w.-]{1,128}$/,
  repo: /^(?!\.\.?$)[\w.-]{1,128}$/,
  name: /^(?!.*\.\.)[\w.:/-]{1,128}$/,
}

const fits = (key: string, value: string) => (OTHER_NAMES[key] ?? ID).test(value)
