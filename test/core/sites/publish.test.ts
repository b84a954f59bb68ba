import { expect, test } from 'vitest'
import { wordsOf } from '../../../core/code-host/github-rest.ts'
import { withCodeHost } from '../../fakes/code-host.ts'
import { keepRepositories } from '../../fakes/repositories.ts'
import { start } from '../../start.ts'
import { callTool } from '../memory/asking.ts'
import { buildSite, filesWith, pageWith } from './written.ts'

const NAME = 'riverbend-plumbing'
const addressOf = (name: string) => `https://github.com/ada/${name}`

test('a site goes into a repository of its own, also after a failure, and never into another', async () => {
  await using bench = await start()
  await using host = await withCodeHost(bench)
  const repos = keepRepositories(host)
  repos.add(NAME).files.set('index.html', 'Years of work')
  const large = { 'styles.css': 'é'.repeat(200_000) }
  const { id } = await buildSite(bench, { ...large, 'assets/a.svg': '<svg/>' })
  const publish = () => bench.post(`/api/sites/${id}/publish`)

  repos.refusedFile = 'app.js'
  await expect(publish()).rejects.toThrow('Could not publish app.js: Repository rule violations found')
  expect(bench.app.sites.get(id)!.publishedRepo).toBe(null)

  repos.refusedFile = undefined
  await bench.restart()
  const page = { 'index.html': pageWith('<h1>Newer</h1>') }
  await bench.post(`/api/sites/${id}/text-edit`, { content: page['index.html'] })
  const url = addressOf(`${NAME}-2`)
  expect(await publish()).toEqual({ repo: url, url })
  expect([...repos.byName.get(`${NAME}-2`)!.files]).toEqual(
    filesWith({ ...page, ...large }).map(Object.values),
  )
  expect((await callTool(bench, 'site_list')).result).toContain(`(local business) -> ${url}`)
  // Nobody is asked about a site that is not there.
  expect((await callTool(bench, 'site_publish', { site_id: NAME })).result).toContain(`these ids:\n- ${id}`)

  // The repository is gone, and its name given to something else. Two clicks at once make one new one.
  repos.add(`${NAME}-2`)
  expect(await Promise.all([publish(), publish()])).toMatchObject(
    Array(2).fill({ url: addressOf(`${NAME}-3`) }),
  )
  expect([...repos.byName.values()].map(({ files }) => files.size)).toEqual([1, 0, 3])
  expect(repos.byName.get(NAME)!.files.get('index.html')).toBe('Years of work')
})

test.each([
  ['GET /user', 401, 'GitHub is not connected. Sign in to GitHub in Settings > Accounts first.'],
  ['GET /user', 403, 'Nothing was published. GitHub says: Not allowed'],
  [`GET /${NAME}`, 503, 'Nothing was published. GitHub says: Not allowed'],
  ['POST /user/repos', 403, 'Could not create the GitHub repo: Not allowed'],
])('a refusal of %s is told', async (route, status, words) => {
  await using bench = await start()
  await using host = await withCodeHost(bench)
  host.refuse(route, status, 'Not allowed')
  const site = await buildSite(bench)
  await expect(bench.post(`/api/sites/${site.id}/publish`)).rejects.toThrow(words)
  expect(await bench.get(`/api/sites/${site.id}`)).toEqual(site)
})

test('a taken name says so', () => {
  const errors = [{ resource: 'Repository', code: 'custom', message: 'name already exists on this account' }]
  expect(wordsOf(422, { message: 'Repository creation failed.', errors })).toBe(
    'Repository creation failed: name already exists on this account',
  )
})
