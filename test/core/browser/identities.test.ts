import { existsSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { emptyIdentityProfile } from '../../../common/browser.ts'
import { browserUser, Site, withBrowser } from '../../fakes/browser.ts'
import { expectReport } from '../../log.ts'
import { start } from '../../start.ts'

test('identities are saved, found and removed by their rules', async () => {
  await using bench = await start()
  const save = (body: object) => bench.post('/api/identities', body)
  const profile = { phone: ' 555 ', zip: 10115, colour: 'red' }
  const acme = await save({ name: ' acme ', profile, owner: 'ada@example.com' })
  expect(acme).toMatchObject({ name: 'acme', partition: `persist:daduv-id-${acme.id}`, builtin: false })
  expect(acme.profile).toEqual({ ...emptyIdentityProfile, phone: ' 555 ', zip: '10115' })
  const twin = await save({ name: 'Acme' })
  expect(twin.partition).not.toBe(acme.partition)
  expect(await save({ id: 'unknown', name: 'ACME', profile: { phone: '  ' } })).toEqual({
    ...acme,
    name: 'ACME',
    profile: { ...emptyIdentityProfile, zip: '10115' },
  })
  for (const [body, message] of [
    [{ name: ' ' }, 'Give this identity a name.'],
    [{ id: 'me', name: 'Me' }, 'That identity already exists.'],
    [{ id: '../up', name: 'Up' }, 'An id may hold only letters, digits, - and _.'],
  ] as const)
    await expect(save(body)).rejects.toMatchObject({ status: 400, message })

  const { partition } = bench.app.identities!.get('nobody')!
  await bench.restart()
  const identities = bench.app.identities!
  const found = ['', 'NOBODY (NOTHING SAVED)', ' Acme ', twin.id, 'who'].map(
    (name) => identities.get(name)?.id,
  )
  expect(found).toEqual(['me', 'nobody', acme.id, twin.id, undefined])
  expect(identities.get('nobody')!.partition).not.toBe(partition)
  expect(identities.list({ owner: 'ada@example.com' }).map(({ id }) => id)).toEqual(['me', 'nobody', acme.id])

  const removed = []
  for (const id of ['Acme', 'me', acme.id])
    removed.push((await bench.post(`/api/identities/${id}/remove`)).ok)
  expect(removed).toEqual([false, false, true])
  expect((await bench.get('/api/identities')).identities).toMatchObject([
    { builtin: true },
    { builtin: true },
    twin,
  ])
})

test('a wrapped file is read without its bad entries, and a broken one is set aside', async () => {
  await using bench = await start()
  const namesFrom = async (content: string) => {
    writeFileSync(join(bench.dir, 'identities.json'), content)
    await bench.restart()
    return bench.app.identities!.list().flatMap(({ name, builtin }) => (builtin ? [] : name))
  }
  const identities = [{ id: 7, name: 'Seven' }, { id: 'me', name: 'Thief' }, { id: 'x' }, null]
  expect(await namesFrom(JSON.stringify({ identities }))).toEqual(['Seven'])
  expectReport(/identities.json is damaged/)
  expect(await namesFrom('[{"id":')).toEqual([])
  expect(readdirSync(bench.dir).join()).toContain('identities.json.broken-')
})

test('an identity stays signed in over a restart, and its removal takes its tabs and cookies', async () => {
  const site = await new Site().listen()
  onTestFinished(() => site.close())
  const url = site.page('/home', '<script>document.write("Cookies: [" + document.cookie + "]")</script>')
  const signIn = site.page('/in', 'Welcome', { 'set-cookie': 'who=acme; max-age=9999' })
  await using bench = await start()
  let browser = withBrowser(bench)
  onTestFinished(() => browser[Symbol.asyncDispose]())
  const use = browserUser(bench, { chatId: (await bench.post('/api/chats')).id })
  const acme = await bench.post('/api/identities', { name: 'Acme', profile: { ein: '12-345' } })
  expect(await use('identities')).toContain(`- Acme [id: ${acme.id}]\n  ein: 12-345`)
  await use('open', { url: signIn, identity: 'acme' })

  await browser[Symbol.asyncDispose]()
  await bench.restart()
  browser = withBrowser(bench)
  expect(await use('open', { url, identity: 'me' })).toContain('Cookies: []')
  expect(await use('open', { url, identity: 'Acme' })).toContain('Cookies: [who=acme]')

  await bench.post(`/api/identities/${acme.id}/remove`)
  expect(browser.sessions()).toMatchObject([{ identityId: 'me' }])
  expect(existsSync(browser.views.folderOf(acme.partition)!)).toBe(false)
  await browser[Symbol.asyncDispose]()
})
