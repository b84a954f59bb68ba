import { afterEach, expect, test, vi } from 'vitest'
import { fakeInternet } from '../../fakes/internet.ts'
import { start } from '../../start.ts'

afterEach(() => vi.restoreAllMocks())

test('a cited page is read again in its own encoding, and what cannot be had is an answer too', async () => {
  await using bench = await start()
  const page = '<meta charset="iso-8859-1"><title> Zum  Löwen </title><script>ads()</script><p>Grüße</p>'
  bench.model.on('GET /inn', (_, reply) => {
    reply.writeHead(200, { 'Content-Type': 'text/html' }).end(Buffer.from(page, 'latin1'))
  })
  fakeInternet({ 'inn.example': [['203.0.113.7']], 'home.example': [['192.168.1.1']] })
  const site = `http://inn.example:${new URL(bench.model.origin).port}`
  const refetch = (url: string) => bench.post('/api/citations/refetch', { url })

  expect(await refetch(`${site}/inn`)).toMatchObject({
    ok: true,
    title: 'Zum Löwen',
    snippet: 'Zum Löwen Grüße',
  })
  for (const [url, error] of [
    [`${site}/gone`, 'Fetch answered HTTP 404'],
    ['http://home.example/', 'Blocked: home.example'],
    ['ftp://inn.example/', 'Only http and https'],
    ['no address', 'Not a valid address'],
    [' ', 'url is required'],
  ])
    expect(await refetch(url)).toEqual({ ok: false, error: expect.stringContaining(error) })
})
