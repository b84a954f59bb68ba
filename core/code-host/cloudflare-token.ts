import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { App } from '../../common/app.ts'
import { errorText } from '../../common/errors.ts'
import type { AccountStatus } from '../../common/state.ts'
import { runShell } from '../pc/shell.ts'
import { IS_MAC, IS_WIN } from '../system/platform.ts'
import type { AuthToken } from './github-token.ts'

/** A login that ends sooner than this is renewed first. */
const RENEW_WITHIN = 60_000
const RENEW_TIMEOUT = 60_000

const NOT_CONNECTED = 'Cloudflare is not connected. Save an API token in Settings > Accounts'

/** The token for the cloud's API and where it comes from; fails when there is none. */
export async function cloudflareAuth(app: App): Promise<AuthToken> {
  const saved = app.store.getSecret('cloudflareToken')
  if (saved) return { token: saved, source: 'saved API token' }
  if (app.tenant) throw new Error(`${NOT_CONNECTED}.`)
  let login = await readWranglerToken()
  if (login?.expires && login.expires - Date.now() < RENEW_WITHIN) {
    await renewLogin()
    login = await readWranglerToken()
  }
  if (!login) throw new Error(`${NOT_CONNECTED}, or run "wrangler login".`)
  return { token: login.token, source: 'wrangler login' }
}

/** Whether there is a token; nobody is asked whether it works. Never fails. */
export const cloudflareStatus = (app: App): Promise<AccountStatus> =>
  cloudflareAuth(app).then(
    ({ source }) => ({ connected: true, source }),
    (error) => ({ connected: false, error: errorText(error) }),
  )

let renewal: Promise<unknown> | undefined

/** Any command that needs the login renews it. Two at once would spend the same refresh token. */
function renewLogin(): Promise<unknown> {
  renewal ??= runShell('wrangler whoami', { timeoutMs: RENEW_TIMEOUT }).finally(() => {
    renewal = undefined
  })
  return renewal
}

/** The login of the cloud's command-line tool on this PC; `expires` is 0 when it does not say. */
async function readWranglerToken(): Promise<{ token: string; expires: number } | undefined> {
  const files = configFolders().map((folder) => join(folder, '.wrangler', 'config', 'default.toml'))
  const file = files.find((path) => existsSync(path))
  const text = file ? await readFile(file, 'utf8').catch(() => '') : ''
  const token = /^oauth_token\s*=\s*"([^"]+)"/m.exec(text)?.[1]
  const expiry = /^expiration_time\s*=\s*"([^"]+)"/m.exec(text)?.[1]
  return token ? { token, expires: Date.parse(expiry ?? '') || 0 } : undefined
}

function configFolders(): string[] {
  const home = homedir()
  if (IS_WIN) return [join(process.env.APPDATA || join(home, 'AppData', 'Roaming'), 'xdg.config')]
  if (IS_MAC) return [join(home, 'Library', 'Preferences'), home]
  return [process.env.XDG_CONFIG_HOME || join(home, '.config'), home]
}
