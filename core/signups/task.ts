import type { SignupItem } from '../../common/signups.ts'
import { lines } from '../../common/text.ts'

/** What the agent of a sign-up is told. */
export function buildSignupTask({ id, site, url, identity, needs, notes }: SignupItem): string {
  const whom = identity || '(none)'
  return lines(
    `Sign up for ${site} (${url || 'no address given'}).`,
    `Queue item ${id}. Sign in as "${whom}" (identity: ${whom}).`,
    needs.length > 0 && `It needs: ${needs.join(', ')}.`,
    notes && `Notes: ${notes}`,
    'How to do it:',
    `- Open the site with browser_open in the item's identity (pass identity: "${identity}").`,
    '- Get the business details from browser_identities for that identity; do not guess legal name, email, phone, address, EIN or other business details.',
    '- Fill usernames and passwords only with browser_fill_secret (vault path). Never type a password with browser_type.',
    `- Record progress with signup_update (id: "${id}") whenever the status changes.`,
    '- Call signup_submit before ANY action that submits, sends, registers or creates the account, instead of clicking the submit button yourself. Pass the ref of the submit button, what will be submitted, and the fields (passwords as "(from vault)"), and wait for the person to say Allow.',
    '- Call signup_needs_you for a CAPTCHA, phone or email code, ID check, or terms that only a person may do. Give short spoken Voice Access steps ("say: click Verify"). Wait for Done or Skip.',
    '- If a page shows a CAPTCHA, "are you a robot" check, bot/anomaly page or similar challenge, never try to solve or get around it: call signup_needs_you and let the person do it in the Browser panel, or report it as blocked.',
    '- Never try to solve or get around a CAPTCHA or bot check. Do not make purchases, payments or send messages to people unless the task explicitly says to.',
    '- Stop and report if you are denied a submit or a handoff; do not retry a denied action.',
  )
}
