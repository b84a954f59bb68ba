import type { App } from '../../../common/app.ts'
import { BRAND_CONNECTOR_ID, isDegraded } from '../../../common/connectors.ts'
import { errorText } from '../../../common/errors.ts'
import { countNoun } from '../../../common/text.ts'
import { cloudflareAuth } from '../../code-host/cloudflare-token.ts'
import { type AuthToken, githubAuth } from '../../code-host/github-token.ts'
import { type CheckContext, lockedAway, type Outcome, pass, warn } from '../check.ts'

export function checkConnectors({ app }: CheckContext): Outcome {
  // The built-in connector has no address until somebody deploys it.
  const connectors = app.mcp.status().filter(({ url, command }) => url || command)
  if (!connectors.length) {
    return warn('No connectors are set up.', 'Open Connectors to sign in to DADUV or add a connector.')
  }
  // A connector that has stopped answering its probes still counts itself as connected.
  const connected = connectors.filter((one) => one.status === 'connected' && !isDegraded(one))
  const brand = connectors.find(({ id }) => id === BRAND_CONNECTOR_ID)
  if (connected.length) {
    const included = brand && connected.includes(brand) ? ' (DADUV included)' : ''
    return pass(`${countNoun(connected.length, 'connector')} connected${included}.`)
  }
  return warn(
    brand?.status === 'needs_auth' ? 'DADUV needs you to sign in.' : 'No connector is connected right now.',
    brand ? 'Open Connectors and sign in to DADUV.' : 'Open Connectors and reconnect one.',
  )
}

export const checkCloudflare = ({ app }: CheckContext): Promise<Outcome> =>
  checkToken(
    app,
    'Cloudflare',
    'cloudflareToken',
    cloudflareAuth(app),
    `Open Accounts and save a Cloudflare API token${app.tenant ? '' : ', or run "wrangler login" on this PC'}.`,
  )

export const checkGitHub = ({ app }: CheckContext): Promise<Outcome> =>
  checkToken(app, 'GitHub', 'githubToken', githubAuth(app), 'Open Accounts and connect GitHub.')

/** Whether there is a token; the service is not asked. */
async function checkToken(
  app: App,
  service: string,
  secret: string,
  lookUp: Promise<AuthToken>,
  fix: string,
): Promise<Outcome> {
  try {
    return pass(`${service} is connected (${(await lookUp).source}).`)
  } catch (error) {
    const locked = lockedAway(app, service, secret)
    if (locked) return locked
    const lead = `${service} is not connected`
    return warn(`${lead}: ${errorText(error).replace(`${lead}. `, '')}`, fix)
  }
}
