/**
 * The code host, as untidy as the real one: lists come in pages, some files have no patch, and a review with a
 * comment beside the diff is refused whole.
 *
 *     await using host = await withCodeHost(bench)
 *     host.addPullRequest(7, [addedFile('src/a.ts', 'one', 'two')])
 */
import type { ServerResponse } from 'node:http'
import type { App } from '../../common/app.ts'
import type { ChangedFile } from '../../common/code-host.ts'
import { config } from '../../core/config.ts'
import { FakeServer, type Handler, type ReceivedRequest, sendJson } from './http-server.ts'

/** Names may hold dots. */
export const REPO = 'octo/shop.js'
export const TOKEN = 'token-of-the-code-host'

const WEB = 'https://github.com'
const TIMES = { created_at: '2026-12-01T09:00:00Z', updated_at: '2026-12-20T16:30:00Z' }

export interface FakeFile extends ChangedFile {
  /** The lines of the new version that take comments, counted by whoever wrote the patch. */
  commentable?: number[]
}

/** Like every patch of the code host, it does not end with a line break. */
export const addedFile = (filename: string, ...lines: string[]): FakeFile => ({
  filename,
  status: 'added',
  changes: lines.length,
  patch: `@@ -0,0 +1${lines.length === 1 ? '' : `,${lines.length}`} @@\n+${lines.join('\n+')}`,
  commentable: lines.map((_, at) => at + 1),
})

export const smallFiles = (count: number): FakeFile[] =>
  Array.from({ length: count }, (_, at) =>
    addedFile(`src/part-${at + 1}.ts`, `export const part = ${at + 1}`),
  )

export class CodeHost extends FakeServer {
  repos = [REPO, 'octo/notes']
  /** The conclusions of the check runs of every commit; null is one that still runs. */
  checks: (string | null)[] = ['success', 'skipped']
  #pullRequests: object[] = []

  constructor() {
    super()
    this.#signedIn('GET /user', () => ({ login: 'ada' }))
    this.#signedIn('GET /user/repos', (request, res) => pageOf(this.repos.map(describeRepo), request, res))
    this.#signedIn('GET /pulls', (request, res) =>
      pageOf(request.path.includes(REPO) ? this.#pullRequests : [], request, res),
    )
    this.#signedIn('GET /check-runs', () => ({
      total_count: this.checks.length,
      check_runs: this.checks.map((conclusion, at) => ({
        name: `Check ${at + 1}`,
        status: conclusion ? 'completed' : 'in_progress',
        conclusion,
        html_url: null,
      })),
    }))
  }

  /** The requests that would have changed something. */
  get writes(): ReceivedRequest[] {
    return this.requests.filter(({ method }) => method !== 'GET')
  }

  addPullRequest(number: number, files: FakeFile[], more: object = {}): void {
    const path = `/repos/${REPO}/pulls/${number}`
    const listed = {
      number,
      title: `Change ${number}`,
      body: null,
      state: 'open',
      html_url: `${WEB}/${REPO}/pull/${number}`,
      head: { ref: `change-${number}`, sha: `c0ffee${number}` },
      base: { ref: 'main', sha: 'ba5e' },
      // The author's account is gone.
      user: null,
      ...TIMES,
      ...more,
    }
    this.#pullRequests.push(listed)
    this.#signedIn(`GET ${path}`, () => ({ ...listed, changed_files: files.length }))
    this.#signedIn(`GET ${path}/files`, (request, res) =>
      pageOf(
        files.map(({ commentable: _, ...file }) => file),
        request,
        res,
      ),
    )
    this.#signedIn(`POST ${path}/reviews`, ({ body }, res) => {
      const fits = ({ path, line }: { path: string; line: number }) =>
        files.find(({ filename }) => filename === path)?.commentable?.includes(line)
      if (body.comments.every(fits)) return { id: 80, html_url: `${listed.html_url}#pullrequestreview-80` }
      sendJson(res, 422, { message: 'Unprocessable Entity', errors: ['Line could not be resolved'] })
    })
  }

  refuse(route: string, status: number, message: string): void {
    this.on(route, (_, res) => sendJson(res, status, { message, status: String(status) }))
  }

  #signedIn(route: string, handler: Handler): void {
    this.on(route, (request, res) => {
      if (request.headers.authorization === `Bearer ${TOKEN}`) return handler(request, res)
      sendJson(res, 401, { message: 'Bad credentials', status: '401' })
    })
  }

  [Symbol.asyncDispose] = () => this.close()
}

function pageOf(all: object[], { query, path }: ReceivedRequest, res: ServerResponse): void {
  const size = Math.min(Number(query.get('per_page') ?? 30), 100)
  const page = Number(query.get('page') ?? 1)
  const link = `<${config.githubApi}${path}?per_page=${size}&page=${page + 1}>; rel="next"`
  sendJson(res, 200, all.slice((page - 1) * size, page * size), page * size < all.length ? { link } : {})
}

function describeRepo(full_name: string, at: number) {
  const [login, name] = full_name.split('/')
  const html_url = `${WEB}/${full_name}`
  return {
    id: at + 1,
    full_name,
    name,
    owner: { login },
    private: at > 0,
    html_url,
    default_branch: 'main',
    ...TIMES,
  }
}

/** Starts the code host, and gives the application its token. */
export async function withCodeHost({ app }: { app: App }): Promise<CodeHost> {
  const host = await new CodeHost().listen()
  config.githubApi = host.origin
  app.store.setSecret('githubToken', TOKEN)
  return host
}
