import type { ServerResponse } from 'node:http'
import type { App } from '../../common/app.ts'
import { errorText } from '../../common/errors.ts'
import { hideSecrets } from '../system/hide-secrets.ts'
import { HTML, messagePage } from '../system/message-page.ts'
import { send } from './reply.ts'

const MODEL_ROUTER = /^\/oauth\/openrouter\/([\w-]+)$/
const CONNECTOR = '/oauth/callback'
const NEXT = 'You can close this tab and go back to Brennic AI.'

/**
 * Where a sign-in service sends the person's browser back to. The state in the address, which works once,
 * takes the place of the launch token. Whether the address was one of these.
 */
export async function finishSignIn(app: App, res: ServerResponse, url: URL): Promise<boolean> {
  const answer = (titles: { done: string; failed: string }, finished: Promise<string>) =>
    finished.then(
      (message) => send(res, 200, messagePage(titles.done, `${message} ${NEXT}`), HTML),
      (error) => send(res, 400, messagePage(titles.failed, hideSecrets(app, errorText(error))), HTML),
    )
  const state = MODEL_ROUTER.exec(url.pathname)?.[1]
  if (state) {
    const titles = { done: 'OpenRouter connected', failed: 'OpenRouter sign-in failed' }
    await answer(titles, finishModelRouter(app, state, url.searchParams))
  } else if (url.pathname === CONNECTOR) {
    await answer({ done: 'Connected', failed: 'Sign-in failed' }, finishConnector(app, url.searchParams))
  } else return false
  return true
}

async function finishModelRouter(app: App, state: string, query: URLSearchParams): Promise<string> {
  await app.openrouter.finish(state, query.get('code') ?? '')
  return 'Brennic AI can now run agents on Divazud Adevo.'
}

async function finishConnector(app: App, query: URLSearchParams): Promise<string> {
  const { name, status, error, tools } = (await app.mcp.handleCallback(query)).info
  if (status !== 'connected') throw new Error(`${name} did not connect after the sign-in: ${error ?? status}`)
  return `${name} is connected (${tools.length} tools).`
}
