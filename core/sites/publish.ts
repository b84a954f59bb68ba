/** Puts the core files of a site into a repository of its own. No other repository is ever written to. */
import type { App } from '../../common/app.ts'
import { safeJson } from '../../common/json.ts'
import type { Site, SiteFile } from '../../common/sites.ts'
import { type Refusal, wordsOf } from '../code-host/github-rest.ts'
import { githubAuth, NO_SAVED_TOKEN } from '../code-host/github-token.ts'
import { callGitHub } from '../code-host/requests.ts'
import type { SiteManager } from './site-manager.ts'
import { slugify } from './slug.ts'
import { CORE_FILES, validFiles } from './validate.ts'

const WEB = 'https://github.com/'
const NOT_CONNECTED = 'GitHub is not connected. Sign in to GitHub in Settings > Accounts first.'
/** So many names are tried for a new repository. */
const MAX_NAMES = 50

interface Answer {
  status: number
  data: ({ login?: string; id?: number; sha?: string } & Refusal) | null
}

/** Gives the repository's web address. */
export async function publish(sites: SiteManager, site: Site): Promise<string> {
  const { app } = sites
  // Read once, so that a change in between does not mix two versions.
  const files = validFiles(sites.liveFiles(site).filter(({ path }) => CORE_FILES.includes(path)))
  const login = await signedInAs(app)
  const repo = (await ownRepo(app, site, login)) ?? (await createRepo(sites, site, login))
  for (const file of files) await commit(app, repo, site, file)

  const published = sites.note(site.id, { publishedRepo: WEB + repo, updatedAt: Date.now() })
  if (published) sites.announce(published)
  return WEB + repo
}

async function call(app: App, method: string, path: string, body?: object): Promise<Answer> {
  const headers = body && { 'Content-Type': 'application/json' }
  const { status, text } = await callGitHub(app, { method, path, body, headers })
  return { status, data: safeJson(text, null) }
}

const isRefusal = ({ status }: Answer) => status >= 300
const reasonOf = ({ status, data }: Answer) => wordsOf(status, data ?? {})

async function signedInAs(app: App): Promise<string> {
  const notConnected = app.tenant ? NO_SAVED_TOKEN : NOT_CONNECTED
  await githubAuth(app).catch(() => Promise.reject(new Error(notConnected)))
  const user = await call(app, 'GET', '/user')
  if (user.status === 401) throw new Error(notConnected)
  if (isRefusal(user) || !user.data?.login)
    throw new Error(`Nothing was published. GitHub says: ${reasonOf(user)}`)
  return user.data.login
}

/** `repo` is the account and the name, as in "ada/shop". Nothing when there is no such repository. */
async function lookUp(app: App, repo: string): Promise<Answer | undefined> {
  const answer = await call(app, 'GET', `/repos/${repo}`)
  if (answer.status === 404) return
  if (isRefusal(answer)) throw new Error(`Nothing was published. GitHub says: ${reasonOf(answer)}`)
  return answer
}

/** The repository that this site has in this account already. */
async function ownRepo(app: App, { createdRepo, publishedRepo }: Site, login: string) {
  const url = createdRepo?.url ?? publishedRepo
  if (!url?.startsWith(`${WEB}${login}/`)) return
  const repo = url.slice(WEB.length)
  const found = await lookUp(app, repo)
  return found && (!createdRepo || createdRepo.id === found.data?.id) ? repo : undefined
}

async function createRepo(sites: SiteManager, site: Site, login: string): Promise<string> {
  const name = await freeName(sites.app, login, slugify(site.name))
  const answer = await call(sites.app, 'POST', '/user/repos', { name, private: false, auto_init: false })
  if (isRefusal(answer)) throw new Error(`Could not create the GitHub repo: ${reasonOf(answer)}`)
  const repo = `${login}/${name}`
  // Before the first file: a publish that breaks off goes on here the next time.
  sites.note(site.id, { createdRepo: { url: WEB + repo, id: answer.data?.id } })
  return repo
}

async function freeName(app: App, login: string, slug: string): Promise<string> {
  for (let number = 1; number <= MAX_NAMES; number++) {
    const name = number === 1 ? slug : `${slug}-${number}`
    if (!(await lookUp(app, `${login}/${name}`))) return name
  }
  throw new Error(`Could not create the GitHub repo: the names up to ${slug}-${MAX_NAMES} are taken`)
}

async function commit(app: App, repo: string, site: Site, { path, content }: SiteFile): Promise<void> {
  const address = `/repos/${repo}/contents/${path}`
  const present = await call(app, 'GET', address)
  const answer = await call(app, 'PUT', address, {
    message: `Update ${path} from Brennic AI site ${site.name}`,
    content: Buffer.from(content).toString('base64'),
    sha: present.status === 200 ? present.data?.sha : undefined,
  })
  if (isRefusal(answer)) throw new Error(`Could not publish ${path}: ${reasonOf(answer)}`)
}
