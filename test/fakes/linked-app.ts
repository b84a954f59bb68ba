/**
 * A web app of the organisation that hands work to linked PCs:
 *
 *     await using studio = await withLinkedApp(bench)
 *     const job = studio.addPost({ approved: true })
 *     await studio.reaches(job, 'done')
 */
import type { ServerResponse } from 'node:http'
import { vi } from 'vitest'
import type { AppLink } from '../../common/app-links.ts'
import { config } from '../../core/config.ts'
import type { Client } from '../client.ts'
import { FakeServer, type Handler, sendJson } from './http-server.ts'

// A bench sets its timer as it starts, so the waits must be short before.
config.appLinkPoll = { first: 10, every: 25 }

export const CODE = 'QWTRP-LKDHA'
export const PHOTO = 'the bytes of a photo'

const THIS_PC = 7
const OPEN = ['queued', 'claimed', 'ready', 'posting']

export interface FakeJob {
  id: number
  status: string
  /** What this PC has told of the job, oldest first. */
  reports: { status: string; note: string; url?: string }[]
  result?: { type?: string; bytes: string }
  /** Another PC claims the job just before this one. */
  isContested?: boolean
  [field: string]: unknown
}

export class LinkedApp extends FakeServer {
  name = 'Studio'
  token = ''
  link!: AppLink
  /** The statuses whose reports do not arrive. */
  loses: string[] = []
  #queues = { jobs: [] as FakeJob[], 'media-jobs': [] as FakeJob[] }
  #lastId = 11

  constructor() {
    super()
    this.on('POST /link/pair', ({ body }, res) => {
      if (body.code !== CODE) return sendJson(res, 401, { message: 'That code is wrong or has expired.' })
      this.token = `device-${crypto.randomUUID()}`
      return { token: this.token, app: this.name, deviceId: THIS_PC, name: body.name }
    })
    this.#onLinked('GET /link/jobs', () => this.listing('jobs'))
    this.#onLinked('GET /link/media-jobs', () => this.listing('media-jobs'))
    this.#onLinked('GET /media/photo', (_, res) => {
      res.writeHead(200, { 'content-type': 'image/jpeg; charset=binary' }).end(PHOTO)
    })
  }

  listing = (queue: 'jobs' | 'media-jobs') => ({
    jobs: structuredClone(this.#queues[queue].filter(({ status }) => OPEN.includes(status))),
  })

  addPost = (fields: Partial<FakeJob> = {}): FakeJob =>
    this.#add('jobs', { platform: 'Instagram', title: 'Spring', caption: 'It is spring.', ...fields })

  addMedia = (fields: Partial<FakeJob> = {}): FakeJob =>
    this.#add('media-jobs', { kind: 'photo', prompt: 'a teapot', width: 1000, height: 1000, ...fields })

  reaches = (job: FakeJob, status: string) => vi.waitUntil(() => job.status === status)

  /** Waits until a poll that began after this call has ended. */
  async polled(): Promise<void> {
    const count = () => this.requests.filter(({ path }) => path === '/link/jobs').length
    const before = count()
    await vi.waitUntil(() => count() > before + 2)
  }

  #add(queue: 'jobs' | 'media-jobs', fields: Partial<FakeJob>): FakeJob {
    const job: FakeJob = { id: ++this.#lastId, status: 'queued', reports: [], ...fields }
    const path = `POST /link/${queue}/${job.id}`
    this.#queues[queue].push(job)
    this.#onLinked(`${path}/claim`, (_, res) => {
      if (job.isContested) job.status = 'claimed'
      if (job.status !== 'queued') return sendJson(res, 409, { message: 'Another PC has it.' })
      return { job: Object.assign(job, { status: 'claimed', deviceId: THIS_PC }) }
    })
    this.#onLinked(`${path}/status`, ({ body }, res) => {
      if (this.loses.includes(body.status)) return void res.destroy()
      job.reports.push(body)
      job.status = body.status
      return { ok: true }
    })
    this.#onLinked(`${path}/result`, ({ body, headers }) => {
      Object.assign(job, { status: 'done', result: { type: headers['content-type'], bytes: body } })
      return { ok: true }
    })
    return job
  }

  #onLinked(route: string, handler: Handler): void {
    this.on(route, (request, res: ServerResponse) => {
      if (request.headers.authorization === `Bearer ${this.token}`) return handler(request, res)
      sendJson(res, 401, { message: 'This PC is not linked.' })
    })
  }

  [Symbol.asyncDispose] = () => this.close()
}

/** Starts a web app, and links the PC to it. It makes no pictures for it unless the test says so. */
export async function withLinkedApp(client: Client, roles: object = { media: false }): Promise<LinkedApp> {
  const app = await new LinkedApp().listen()
  app.link = await client.post('/api/applinks', { code: CODE, base: app.origin, ...roles })
  return app
}
