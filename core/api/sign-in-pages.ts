import type { ServerResponse } from 'node:http'
import type { App } from '../../common/app.ts'
import { escapeHtml } from '../../common/html.ts'
import { errorText } from '../../common/text.ts'
import { hideSecrets } from '../system/hide-secrets.ts'
import { send } from './reply.ts'

const HTML = 'text/html; charset=utf-8'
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
      (message) => send(res, 200, page(titles.done, `${message} ${NEXT}`), HTML),
      (error) => send(res, 400, page(titles.failed, hideSecrets(app, errorText(error))), HTML),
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

/** A small page with one message, which may come from outside. */
export function page(title: string, message: string): string {
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${escapeHtml(title)}</title>
<style>
  body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: #16161a; color: #e8e8ec;
    font: 16px/1.5 system-ui, sans-serif }
  main { max-width: 28rem; padding: 2rem; text-align: center }
  h1 { font-size: 1.4rem; margin: 0 0 .5rem }
  p { margin: 0; color: #a9a9b4 }
</style>
<main><h1>${escapeHtml(title)}</h1><p>${escapeHtml(message)}</p></main>
</html>
`
}
