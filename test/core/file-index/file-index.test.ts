import { readdirSync, readFileSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { FileIndexHit } from '../../../common/file-index.ts'
import { configure } from '../../config.ts'
import { expectReport } from '../../log.ts'
import { type Bench, start } from '../../start.ts'
import { callTool } from '../memory/asking.ts'
import { members } from '../playbooks/members.ts'
import { homeWith } from './home.ts'

const INDEX = '/api/files/index'
const SECRETS = [
  '.env.production',
  'ID_RSA.pub',
  'api-token.txt',
  'site.pem',
  'secrets.yml',
  'credentials/a.txt',
]

async function listed(bench: Bench, home: string, route = 'recent'): Promise<string[]> {
  const hits: FileIndexHit[] = await bench.get(`/api/files/${route}`)
  return hits.map(({ path }) => relative(home, path)).sort()
}

/** Starts an answer, and gives the function that lets it end. */
async function beginAnswer(bench: Bench) {
  configure({ fileIndexPoll: 5 })
  const { promise: wait, resolve } = Promise.withResolvers<void>()
  bench.model.reply({ text: 'Done.', wait })
  await bench.post(`/api/chats/${(await bench.post('/api/chats')).id}/send`, { text: 'Hello' })
  return resolve
}

test('the home folder is indexed after the start, without secrets, links and build folders', async () => {
  const shown = ['.profile', 'Documents/invoice2024.pdf', 'Documents/invite.txt', 'a/b/c/d/e/tokens.csv']
  const hidden = ['node_modules/x.js', 'app/dist/x.js', '.config/x.txt', 'huge.iso']
  const home = await homeWith(...shown, ...hidden, ...SECRETS)
  truncateSync(join(home, 'huge.iso'), 101 * 1024 ** 2)
  symlinkSync(join(home, 'a'), join(home, 'linked'), 'junction')
  configure({ fileIndexDelay: 0 })
  await using bench = await start()
  await expect.poll(() => bench.get(`${INDEX}/status`)).toMatchObject({ state: 'done', capped: false })

  expect(await listed(bench, home)).toEqual(shown.toSorted())
  expect(await listed(bench, home, 'recent?kind=folder')).toEqual([
    'Documents',
    'a',
    'a/b',
    'a/b/c',
    'a/b/c/d',
    'app',
  ])
  const [first] = await bench.get('/api/files/search?q=invocie2024&since=abc')
  expect(first).toMatchObject({ name: 'invoice2024.pdf', kind: 'pdf', folder: join(home, 'Documents') })

  await using people = await members(bench)
  await expect(people.ann.get('/api/files/search?q=a')).rejects.toMatchObject({ status: 403 })
})

test('an exclusion holds at once, in a build under way, in later builds and after a restart', async () => {
  const home = await homeWith('Documents/a.txt', 'old/b.txt', 'old/deep/c.txt', 'older/d.txt')
  await using bench = await start()
  await bench.app.fileIndex!.rebuild()
  await bench.post(`${INDEX}/exclude`, { path: join(home, 'old') })
  expect(await listed(bench, home)).toEqual(['Documents/a.txt', 'older/d.txt'])

  const release = await beginAnswer(bench)
  const building = bench.app.fileIndex!.rebuild()
  await bench.event('fileindex.progress', ({ state }) => state === 'paused')
  await bench.post(`${INDEX}/exclude`, { path: join(home, 'Documents') })
  release()
  expect(await building).toMatchObject({ state: 'done' })
  expect(await listed(bench, home)).toEqual(['older/d.txt'])

  await bench.restart()
  expect(await listed(bench, home)).toEqual(['older/d.txt'])
  await bench.app.fileIndex!.rebuild()
  expect(await listed(bench, home, 'search')).toEqual(['older', 'older/d.txt'])
})

test('after a move to a PC with another home folder, its files are found', async () => {
  await homeWith('a.txt')
  await using bench = await start()
  await bench.app.fileIndex!.rebuild()
  const home = await homeWith('b.txt', 'Documents/c.txt')
  await bench.restart()
  await bench.app.fileIndex!.rebuild()
  expect(await listed(bench, home)).toEqual(['Documents/c.txt', 'b.txt'])
})

test('a build that is stopped or finds the disk full keeps the list, and can be started again', async () => {
  const home = await homeWith('a.txt')
  await using bench = await start()
  const index = bench.app.fileIndex!
  await index.rebuild()
  writeFileSync(join(home, 'b.txt'), '')
  const release = await beginAnswer(bench)
  expect(await bench.post(`${INDEX}/rebuild`)).toMatchObject({ scanning: true, entries: 1 })
  await bench.event('fileindex.progress', ({ state }) => state === 'paused')
  expect(await bench.post(`${INDEX}/stop`)).toMatchObject({ state: 'stopped', entries: 1 })
  expect(await index.isFresh()).toBe(false)

  const { freeBytes } = index.limits
  index.limits.freeBytes = Infinity
  await bench.post(`${INDEX}/rebuild`)
  const error = 'Stopped: not enough free disk space to save the index.'
  expect(await bench.event('fileindex.error')).toMatchObject({ state: 'error', error, entries: 1 })
  index.limits.freeBytes = freeBytes
  release()
  expect(await index.rebuild()).toMatchObject({ state: 'done', error: null, entries: 2 })
})

test('a full index says so and prefers the documents; a missing folder is passed over', async () => {
  const home = await homeWith('a.txt', 'b.txt', 'Documents/c.txt')
  await using bench = await start()
  const index = bench.app.fileIndex!
  index.limits.files = 1
  expect(await index.rebuild()).toMatchObject({ capped: true })
  expect(await listed(bench, home)).toEqual(['Documents/c.txt'])

  const roots = [join(home, 'gone'), join(home, 'Documents')]
  await bench.post(`${INDEX}/roots`, { roots: [roots[0], ' ~/Documents ', '', `${roots[1]}/`] })
  expect(await bench.post(`${INDEX}/roots`, { roots: [] })).toMatchObject({ roots })
  expect(await index.rebuild()).toMatchObject({ capped: false, entries: 1, denied: 1, lastDenied: roots[0] })
})

test('a damaged file is set aside, and its exclusions are saved from it; one laid out anew is read', async () => {
  expectReport(/fileindex\.json is damaged/)
  const home = await homeWith('a.txt', 'b.txt')
  await using bench = await start()
  await bench.post(`${INDEX}/exclude`, { path: join(home, 'b.txt') })
  await bench.app.fileIndex!.rebuild()
  const path = join(bench.dir, 'fileindex.json')
  const saved = readFileSync(path, 'utf8')
  for (const [content, files] of [
    [JSON.stringify(JSON.parse(saved)), ['a.txt']],
    [saved.slice(0, -20), []],
  ] as const) {
    writeFileSync(path, content)
    await bench.restart()
    expect(await listed(bench, home)).toEqual(files)
  }
  expect(readdirSync(bench.dir).filter((name) => name.startsWith('fileindex.json.broken-'))).toHaveLength(1)
  await bench.restart()
  await bench.app.fileIndex!.rebuild()
  expect(await listed(bench, home)).toEqual(['a.txt'])
})

test('a model finds files by a walk while there can be no list, and then by the list', async () => {
  const home = await homeWith('tax/invoice2024.pdf', 'invoice.cpp', 'old/invoice.pdf', ...SECRETS)
  await using bench = await start()
  await bench.post(`${INDEX}/exclude`, { path: join(home, 'old') })
  const find = async (args: object) => (await callTool(bench, 'find_files', args)).result
  const invoice = join(home, 'tax', 'invoice2024.pdf')
  const live = '(live walk; the index is building)'
  const { limits } = bench.app.fileIndex!
  const { freeBytes } = limits
  limits.freeBytes = Infinity
  expect(await find({ query: 'Invoice 2024', kind: 'pdf' })).toBe(`1 match(es) ${live}:\n${invoice}`)
  expect(await find({ query: '', root: 'TAX' })).toBe(`1 match(es) ${live}:\n${invoice}`)
  expect(await find({ query: '' })).toMatch(/^2 match/)
  for (const root of ['~/old', '~/credentials'])
    expect(await find({ query: '', root })).toBe(`No files match "" ${live}.`)

  limits.freeBytes = freeBytes
  expect(await find({ query: 'invocie2024', limit: 1 })).toMatch(/^\S+invoice2024\.pdf \(pdf, modified .+\)$/)
  expect(await find({ query: '*.pdf', kind: 'PDF' })).toMatch(/^\S+invoice2024\.pdf \(pdf, modified .+\)$/)
  expect(await find({ query: 'tax', kind: 'image' })).toMatch(
    /^Nothing of the kind "image" matches "tax"\. Other matches:\n\S+tax \(folder/,
  )
  expect(await find({ query: 'xylophone', kind: 'image' })).toBe('No files match "xylophone".')
  expect(await find({ name: 'invoice' })).toContain('"query" is missing')
})

test.runIf(process.platform === 'linux')(
  'a model that names the folder in English finds what lies in it, whatever it is called',
  async () => {
    const home = await homeWith('Dokumente/Rechnung.pdf', 'Schreibtisch/tax/plan.txt', 'old/plan.txt')
    vi.stubEnv('XDG_CONFIG_HOME', home)
    writeFileSync(
      join(home, 'user-dirs.dirs'),
      'XDG_DOCUMENTS_DIR="$HOME/Dokumente"\nXDG_DESKTOP_DIR="$HOME/Schreibtisch"\n',
    )
    // The program asks the system for these folders once.
    vi.resetModules()
    onTestFinished(() => void vi.resetModules())
    const { start } = await import('../../start.ts')
    await using bench = await start()
    await bench.app.fileIndex!.rebuild()
    for (const [query, root, place] of [
      ['rechnung', 'Documents', 'Dokumente/Rechnung.pdf'],
      ['rechnung', '~/documents', 'Dokumente/Rechnung.pdf'],
      ['plan', join(home, 'Desktop'), 'Schreibtisch/tax/plan.txt'],
      ['plan', 'Desktop/tax', 'Schreibtisch/tax/plan.txt'],
      ['plan', 'old', 'old/plan.txt'],
    ]) {
      const { result } = await callTool(bench, 'find_files', { query, root })
      expect(result, root).toMatch(new RegExp(`^${join(home, place)} .+$`))
    }
  },
)

test('on a slow disk a model is given the old list, with its age, while the new one is made', async () => {
  const home = await homeWith('2025 Steuerbescheid.pdf', '2025.txt')
  await using bench = await start()
  await bench.app.fileIndex!.rebuild()
  const { now } = Date
  vi.spyOn(Date, 'now').mockImplementation(() => now() + 10 * 60_000)
  onTestFinished(() => void vi.restoreAllMocks())
  configure({ fileIndexHurry: 0 })
  const found = (await callTool(bench, 'find_files', { query: '2025 steuerbescheid', limit: 1 })).result
  expect(found).toMatch(/^\(The list of files is from .+ Later .+\)\n.*2025 Steuerbescheid\.pdf \(pdf/)
  writeFileSync(join(home, 'new.pdf'), '')
  await expect.poll(() => listed(bench, home)).toContain('new.pdf')
})

test('a file made ten minutes ago is found by a model at work, and by the person soon', async () => {
  const home = await homeWith('offer.pdf')
  await using bench = await start()
  await bench.app.fileIndex!.rebuild()
  let minutes = 0
  const { now } = Date
  vi.spyOn(Date, 'now').mockImplementation(() => now() + minutes * 60_000)
  onTestFinished(() => void vi.restoreAllMocks())
  writeFileSync(join(home, 'contract.pdf'), '')
  expect(await listed(bench, home)).toEqual(['offer.pdf'])
  minutes = 10
  const found = async (query: string) => (await callTool(bench, 'find_files', { query })).result
  expect(await found('contract')).toContain('contract.pdf')
  writeFileSync(join(home, 'lease.pdf'), '')
  minutes = 20
  await expect.poll(() => listed(bench, home)).toEqual(['contract.pdf', 'lease.pdf', 'offer.pdf'])

  // A file that is named much like others is looked for sooner.
  writeFileSync(join(home, 'contract_2027.pdf'), '')
  minutes = 22
  expect(await found('contract 2027')).toContain('contract_2027.pdf')
})
