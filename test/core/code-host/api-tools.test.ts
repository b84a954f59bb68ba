import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { RiskName, ToolArgs } from '../../../common/tools.ts'
import { config } from '../../../core/config.ts'
import { createTenantApp } from '../../../core/organisation.ts'
import { cloudTools } from '../../../core/tools/cloud.ts'
import { TOKEN, withCodeHost } from '../../fakes/code-host.ts'
import { sendJson } from '../../fakes/http-server.ts'
import { fakeProgram } from '../../fakes/program.ts'
import { freshFolder, start } from '../../start.ts'
import { callTool } from '../memory/asking.ts'

const VIEWER = '{ viewer { login } }'
const STAR = 'mutation B { addStar(input: {starrableId: 1}) { clientMutationId } }'
const graphql = (query: unknown, path = '/graphql', method = 'POST') => ({ method, path, body: { query } })

test.each<[RiskName, ToolArgs]>([
  ['read', {}],
  ['read', { method: 'head', path: '/user' }],
  ['read', graphql(VIEWER, 'graphql', 'post')],
  ['read', graphql('# no mutation\r\n{ search(query: "mutation \\" #") { n } a(b: """\nmutation""") }')],
  ['read', graphql('{ __schema { mutationType { name } } }')],
  ['remote', { method: 'POST', path: '/repos/o/r/issues' }],
  ['remote', { method: { toString: 1 }, path: { toString: 1 } }],
  ['remote', graphql(VIEWER, '/graphql', 'DELETE')],
  ['remote', graphql(VIEWER, '/graphql/../repos/o/r/forks')],
  ['remote', graphql(VIEWER, '/graphql/%2e%2e\\user/repos')],
  ['remote', graphql(VIEWER, `/graphql?query=${STAR}`)],
  ['remote', graphql(` ${STAR}`)],
  ['remote', graphql(`query A ${VIEWER}${STAR}`)],
  ['remote', graphql(`# only looking\n,${STAR}`)],
  ['remote', graphql(`query A { a(b: "#") } ${STAR}`)],
  ['remote', graphql(`# "\n${STAR} # "`)],
  ['remote', graphql(`#\r${STAR}`)],
  ['remote', graphql(`query A { a(b: """ \\""" """) } ${STAR} query C { a(b: """ """) }`)],
  ['remote', graphql(`query A { a(b: """x"""") } ${STAR} # "`)],
  ['remote', graphql([STAR])],
  ['remote', { method: 'POST', path: '/graphql', body: [{ query: STAR }] }],
])('github_api is %s for %j', (risk, args) => {
  const tool = cloudTools.find(({ name }) => name === 'github_api')!
  expect((tool.risk as (args: ToolArgs) => RiskName)(args)).toBe(risk)
})

test('a query runs at once, and a dressed-up delete waits for the person', async () => {
  await using bench = await start()
  await using host = await withCodeHost(bench)
  host.on('POST /graphql', () => ({ data: { login: 'ada' } }))
  const step = await callTool(bench, 'github_api', graphql(VIEWER))
  expect(step.result).toBe('HTTP 200\n{\n "data": {\n  "login": "ada"\n }\n}')
  expect(host.requests.at(-1)).toMatchObject({
    body: { query: VIEWER },
    headers: {
      authorization: `Bearer ${TOKEN}`,
      'x-github-api-version': '2022-11-28',
      'user-agent': 'Brennic-AI',
    },
  })

  const deleting = callTool(bench, 'github_api', graphql(VIEWER, '/graphql/../repos/o/r', 'DELETE'))
  const { id, summary } = await bench.event('approval.request')
  expect(summary).toBe('GitHub DELETE /graphql/../repos/o/r\n\nQuery: { viewer { login } }')
  await bench.post(`/api/approvals/${id}`, { decision: 'deny' })
  expect(await deleting).toMatchObject({ status: 'denied' })
  expect(host.writes).toHaveLength(1)
})

test('every status is an answer, and no path leads to another host', async () => {
  await using bench = await start()
  const cloud = bench.model
  config.cloudflareApi = `${cloud.origin}/client/v4`
  await bench.put('/api/secrets', { cloudflareToken: 'token-of-the-cloud' })
  cloud.on('GET /zones', (_, res) => sendJson(res, 403, { success: false }))
  cloud.on('GET /page', (_, res) => void res.writeHead(502).end('<h1>Bad  gateway</h1>'))
  cloud.on('GET /long', () => ['x'.repeat(130_000)])
  const call = async (args: object) =>
    (await bench.post('/api/tools/run', { name: 'cloudflare_api', args })).text

  expect(await call({ path: 'zones', body: { dropped: true } })).toBe('HTTP 403\n{\n "success": false\n}')
  expect(cloud.requests.at(-1)).toMatchObject({
    path: '/client/v4/zones',
    headers: { authorization: 'Bearer token-of-the-cloud' },
  })
  expect(await call({ path: '@elsewhere.invalid/page' })).toBe('HTTP 502\n<h1>Bad  gateway</h1>')
  expect(await call({ path: '/long' })).toMatch(/^HTTP 200\n\[\n "x+\n\n…\[\d+ characters cut\]…/)
  await expect(call({})).rejects.toThrow('"path" is missing')
})

test("the cloud's login on this PC is renewed when it ends, and is never an organisation's", async () => {
  await using bench = await start()
  const home = await freshFolder()
  vi.stubEnv('HOME', home).stubEnv('XDG_CONFIG_HOME', '')
  onTestFinished(() => void vi.unstubAllEnvs())
  const status = async () => (await bench.get('/api/status')).cloudflare
  expect(await status()).toEqual({
    connected: false,
    error: expect.stringContaining('or run "wrangler login".'),
  })

  const file = join(home, '.config/.wrangler/config/default.toml')
  const login = (token: string, seconds: number) =>
    `oauth_token = "${token}"\nexpiration_time = "${new Date(Date.now() + seconds * 1000).toISOString()}"\n`
  mkdirSync(join(file, '..'), { recursive: true })
  writeFileSync(file, login('old', 30))
  const programs = fakeProgram(
    'wrangler',
    `const fs = require('node:fs')
    fs.appendFileSync(__dirname + '/runs', process.argv[2])
    fs.writeFileSync(${JSON.stringify(file)}, ${JSON.stringify(login('renewed', 3600))})`,
  )
  const connected = { connected: true, source: 'wrangler login' }
  expect(await Promise.all([status(), status()])).toEqual([connected, connected])
  config.cloudflareApi = bench.model.origin
  await bench.post('/api/tools/run', { name: 'cloudflare_api', args: { path: '/zones' } })
  expect(bench.model.requests.at(-1)!.headers.authorization).toBe('Bearer renewed')
  expect(readFileSync(join(programs, 'runs'), 'utf8')).toBe('whoami')

  const acme = createTenantApp(bench.app, { id: 'acme' })
  expect((await acme.status()).cloudflare).toEqual({
    connected: false,
    error: 'Cloudflare is not connected. Save an API token in Settings > Accounts.',
  })
  await acme.shutdown()
})
