import type { ServerResponse } from 'node:http'
import type { App } from '../../common/app.ts'
import { escapeHtml } from '../../common/html.ts'
import { errorText } from '../../common/text.ts'
import { send } from './reply.ts'

const HTML = 'text/html; charset=utf-8'
const MODEL_ROUTER = /^\/oauth\/openrouter\/([\w-]+)$/

/**
 * Where a sign-in service sends the person's browser back to. The state in the address, which works once,
 * takes the place of the launch token. Whether the address was one of these.
 */
export async function finishSignIn(app: App, res: ServerResponse, url: URL): Promise<boolean> {
  const state = MODEL_ROUTER.exec(url.pathname)?.[1]
  if (!state) return false
  try {
    await app.openrouter.finish(state, url.searchParams.get('code') ?? '')
    const next = 'You can close this tab and go back to Brennic AI.'
    const message = `Brennic AI can now run agents on Divazud Adevo. ${next}`
    send(res, 200, page('OpenRouter connected', message), HTML)
  } catch (error) {
    send(res, 400, page('OpenRouter sign-in failed', errorText(error)), HTML)
  }
  return true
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
