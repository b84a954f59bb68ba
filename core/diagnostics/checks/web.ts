import { errorText } from '../../../common/errors.ts'
import { NO_WEB_APP } from '../../../common/web-link.ts'
import { config } from '../../config.ts'
import { listPcs } from '../../web-link/linked-pcs.ts'
import { publicAddress } from '../../web-mode/organisations.ts'
import { signedHeaders, verifyWebRequest, WEB_SECRET } from '../../web-mode/signature.ts'
import { type CheckContext, fail, type Outcome, pass, skip, thenAgain, warn } from '../check.ts'

const LINK_YOURS = 'Open Brennic AI on your PC and click "Link this PC" in Settings > Accounts.'
const LINK_AGAIN = 'Click "Link this PC" again in Settings > Accounts.'

/** Signed and verified, never sent. */
const TRIAL = {
  user: 'self-test@example.invalid',
  org: '*',
  role: 'super_admin',
  method: 'GET',
  path: '/api/diagnostics',
}

export const checkWebLink = (ctx: CheckContext) => (ctx.scoped ? checkLinkedPcs(ctx) : checkOwnLink(ctx))

async function checkLinkedPcs({ app, owner }: CheckContext): Promise<Outcome> {
  if (!owner) return skip('Linked-PC status needs a signed-in person.')
  if (!app.tenant) return skip('Linked-PC status is not available here.')
  const signal = AbortSignal.timeout(config.selfTest.linkedPcs)
  try {
    const text = await listPcs({ app, owner, signal })
    return text.includes('online now') ? pass(text) : warn('No linked PC is online.', LINK_YOURS)
  } catch (error) {
    return skip(
      `Linked-PC status did not answer: ${signal.aborted ? 'timed out' : errorText(error)}`,
      LINK_YOURS,
    )
  }
}

function checkOwnLink({ app: { webLink } }: CheckContext): Outcome {
  if (!webLink) return skip('Link this PC is not available here.')
  const { state, enabled, deployed, name, email, orgName } = webLink.status()
  if (state === 'linked') {
    return pass(`Linked as ${name || email || 'signed-in person'}${orgName ? ` (${orgName})` : ''}.`)
  }
  if (state === 'replaced') return fail('Linked on another PC.', LINK_AGAIN)
  if (state === 'expired') return fail('Link expired.', LINK_AGAIN)
  if (!deployed) return skip(`Link this PC is off. ${NO_WEB_APP}`)
  if (!enabled) {
    return skip(
      'Link this PC is off.',
      'Open Settings > Accounts and click "Link this PC" to let your web chats use this PC.',
    )
  }
  return warn(
    'Link this PC is on but not connected right now.',
    'Open Settings > Accounts and check Link this PC, or reconnect the network.',
  )
}

export function checkWebMode({ app, scoped }: CheckContext): Outcome {
  const host = app.host ?? app
  if (!scoped && !host.store.settings.web?.enabled) {
    const address = publicAddress(host)
    return skip(
      'Web mode is off.',
      address && `Turn on Web mode, as docs/operating.md tells, to use ${address}.`,
    )
  }
  const secret = host.store.getSecret(WEB_SECRET)
  if (!secret) {
    return warn(
      'The web secret is missing, so signed web requests cannot be checked.',
      thenAgain('Restart Brennic AI with Web mode on'),
    )
  }
  // A member's request came through the listener.
  if (!scoped && !host.web) {
    return fail(
      'Web mode is on, but is not listening: another program may have its port.',
      thenAgain('Free the port and restart Brennic AI'),
    )
  }
  const headers = { ...signedHeaders(secret, TRIAL), 'x-brennic-web-name': '' }
  return verifyWebRequest({ headers, method: TRIAL.method, url: TRIAL.path }, secret)
    ? pass('Web signature self-check passed.')
    : fail('Web signature self-check did not match.', thenAgain('Restart Brennic AI'))
}
