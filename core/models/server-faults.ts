/** Why a local server gives nothing, in words that tell what to do. */

import { errorText } from '../../common/errors.ts'
import { WANTS_KEY, WANTS_OTHER_KEY } from '../../common/models/local-models.ts'

const NO_LIST = 'It answers, but has no list of models at this address. Most addresses end in /v1.'

const REFUSALS: Record<number, string> = { 401: WANTS_KEY, 403: WANTS_OTHER_KEY }

export const refusalFor = (status: number, hadKey: boolean): string =>
  hadKey && status === 401 ? WANTS_OTHER_KEY : (REFUSALS[status] ?? NO_LIST)

const NO_ADDRESS = 'This is not a web address. One looks like http://127.0.0.1:11434/v1.'
/** Some servers wait in silence for the rest of what they cannot read. */
const NO_HTTPS = 'It gives no answer to https. Let the address begin with http://.'
const NO_NAME = 'No computer has this name. Check the address.'

export const BROKEN_OFF = 'The connection to the server broke off.'

const FAULTS: Record<string, string> = {
  ECONNREFUSED: 'Nothing answers at this address. Start the server, or check the number after the colon.',
  ENOTFOUND: NO_NAME,
  // Some networks say this of a name that they do not know.
  EAI_AGAIN: NO_NAME,
  EHOSTUNREACH: 'That PC is out of reach. Is it on, and in the same network?',
  ENETUNREACH: 'No network leads to this address. Is this PC online?',
  ERR_SSL_WRONG_VERSION_NUMBER: 'It speaks http, not https. Let the address begin with http://.',
  ERR_INVALID_URL: NO_ADDRESS,
  UND_ERR_SOCKET: BROKEN_OFF,
  'unknown scheme': NO_ADDRESS,
  'bad port': 'The number after the colon belongs to another kind of service.',
}

/** As they come, the usual servers answer only their own PC, and its firewall may drop what others ask. */
const FAR_FAULTS: Record<string, string> = {
  ECONNREFUSED:
    'That PC is on, but nothing answers there. Start the server, and let it accept other PCs (Ollama: OLLAMA_HOST=0.0.0.0, LM Studio: "Serve on Local Network").',
  TimeoutError: 'It did not answer in time. Is that PC on, and does its firewall let others in?',
}

/** Whether a server stands on this PC. */
export const isNear = (url: string): boolean => /\/\/(127\.0\.0\.1|localhost|\[::1\])[:/]/.test(url)

/** `fetch` hides the reason in the cause. */
export function whyNot(error: unknown, url = ''): string {
  const { name, cause = error } = error as Error
  const { code = '', message = '' } = (cause || {}) as { code?: string; message?: string }
  const isLate = name === 'TimeoutError' || code === 'UND_ERR_CONNECT_TIMEOUT'
  const far = url && !isNear(url) ? FAR_FAULTS[isLate ? 'TimeoutError' : code] : undefined
  if (far) return far
  if (isLate) return url.startsWith('https:') ? NO_HTTPS : 'It did not answer in time.'
  return FAULTS[code] ?? FAULTS[message] ?? errorText(cause)
}
