import { onTestFinished } from 'vitest'
import type { ToolArgs } from '../../../common/tools.ts'
import { Site } from '../../fakes/browser.ts'

/** A site with a form to sign up: [1] is the e-mail address, [2] the password, [3] the button. */
export async function permitSite() {
  const site = await new Site().listen()
  onTestFinished(() => site.close())
  const url = site.page(
    '/join',
    `<title>Join</title><h1>City permits</h1><form method=post action=/welcome>
    <input name=email> <input name=password type=password> <button>Create account</button></form>`,
  )
  site.on(
    'POST /welcome',
    (_, res) => void res.writeHead(200, { 'content-type': 'text/html' }).end('Welcome'),
  )
  return { url, sent: () => site.visits('/welcome').map(({ body }) => body) }
}

/** A model's reply that calls one tool. */
export const call = (name: string, args: ToolArgs = {}) => ({ tools: [{ name, args }] })
