import { config } from '../config.ts'

const CHECK_TIME = 10_000

export interface KeyTarget {
  /** The secret slot that holds the key. */
  slot: string
  label: string
  /** The label of a vault entry says that it holds this key, or that it holds another of the same service. */
  fits: RegExp
  excludes: RegExp
  /** Nothing of another form is sent to the service. */
  form: RegExp
  /** Asks the service; fails when it cannot be reached. */
  works(key: string): Promise<boolean>
}

async function ask(url: string | URL, headers: Record<string, string>): Promise<Response> {
  const reply = await fetch(url, { headers, signal: AbortSignal.timeout(CHECK_TIME) })
  await reply.body?.cancel()
  return reply
}

const accepts = async (url: string, key: string, headers = {}) =>
  (await ask(url, { Authorization: `Bearer ${key}`, ...headers })).ok

export const TARGETS: KeyTarget[] = [
  {
    slot: 'openrouterKey',
    label: 'OpenRouter',
    fits: /open.?router/i,
    excludes: /management|provisioning/i,
    form: /^sk-or-[\w-]{20,}$/i,
    works: (key) => accepts(`${config.openrouterApi}/key`, key),
  },
  {
    slot: 'githubToken',
    label: 'GitHub',
    fits: /git.?hub|\bgh[_ -]?(token|pat)\b/i,
    excludes: /webhook|secret.?key|app.?private|client.?secret/i,
    form: /^(gh[pous]|github_pat)_\w{20,}$/i,
    works: (key) => accepts(`${config.githubApi}/user`, key, { 'User-Agent': 'Brennic-AI' }),
  },
  {
    slot: 'cloudflareToken',
    label: 'Cloudflare',
    fits: /cloud.?flare|\bcf[_ -]?(api|token)/i,
    excludes: /tunnel|access|service.?token|sshexec|origin|cert|zone.?id|account.?id|turnstile|r2.?secret/i,
    form: /^[\w-]{35,64}$/,
    // A token that an account owns fails the first test, and can list zones all the same.
    works: async (key) =>
      (await accepts(`${config.cloudflareApi}/user/tokens/verify`, key)) ||
      accepts(`${config.cloudflareApi}/zones?per_page=1`, key),
  },
  {
    slot: 'braveKey',
    label: 'Brave Search',
    fits: /brave/i,
    excludes: /wallet/i,
    form: /^[\w-]{20,}$/,
    async works(key) {
      const url = new URL('/res/v1/web/search?q=test&count=1', config.braveSearch)
      const { ok, status } = await ask(url, { 'X-Subscription-Token': key, Accept: 'application/json' })
      // Only a known key can be used too often.
      return ok || status === 429
    },
  },
]

/** Whether the slot's service takes the value; null when it has no test, or cannot be asked. */
export async function verifyKey(slot: string, value: string): Promise<boolean | null> {
  const target = TARGETS.find((target) => target.slot === slot)
  if (!target) return null
  return target.form.test(value) && target.works(value).catch(() => null)
}
