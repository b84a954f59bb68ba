import { expect, test } from 'vitest'
import type { FileIndexEntry } from '../../../common/file-index.ts'
import { entryOf } from '../../../core/file-index/names.ts'
import { recentEntries, searchEntries } from '../../../core/file-index/ranking.ts'

const DAY = 86_400_000
const file = (path: string, mtime = 0) => entryOf(path, path.split('/').at(-1)!, 1, mtime)
const paths = async (hits: Promise<FileIndexEntry[]>) => (await hits).map(({ path }) => path)

test.each([
  ['report', 'report.docx', 662],
  [' INVOICE ', 'Invoice_2024.pdf', 480.8],
  ['invocie2024', 'invoice2024.pdf', 101.5],
  ['report.docx', 'report.docx', 365],
  ['makefile', 'Makefile', 782],
  ['Muller', 'Müller.pdf', 662],
  ['photo rome', 'IMG_2023_Rome_holiday_photo_with_Anna.jpg', 81.8],
  ['xyz', 'notes.txt', undefined],
])('"%s" against %s scores %s', async (query, name, score) => {
  const [hit] = await searchEntries([file(`/a/${name}`)], query, {})
  expect(hit?.score).toBe(score)
})

test('among equal names a pin counts once, then recency, the time and the path', async () => {
  const entries = [
    file('/c/plan.txt', 1),
    file('/b/plan.txt', 1),
    file('/d/plan.txt', 2),
    file('/e/plan.txt', Date.now() - 3 * DAY),
    file('/Work/pinned/plan.txt', 1),
    file('/work/plan.txt', 2),
  ]
  expect(await paths(searchEntries(entries, 'plan', { pins: ['WORK', 'pinned', ''] }))).toEqual(
    ['/work', '/Work/pinned', '/e', '/d', '/b', '/c'].map((folder) => `${folder}/plan.txt`),
  )
})

test("this program's own files come after the person's, and are still found", async () => {
  const program = '/home/brennic-ai'
  const names = [
    'brennic-ai/core/letters.ts',
    'brennic-ai/core/turn.ts',
    'Letter to the school.docx',
    'tern.txt',
  ]
  const entries = names.map((name, i) => file(`/home/${name}`, 9 - i))
  const first = async (query: string) => (await paths(searchEntries(entries, query, { program })))[0]
  expect(await first('letter')).toBe('/home/Letter to the school.docx')
  expect(await first('turn.ts')).toBe('/home/brennic-ai/core/turn.ts')
  expect((await paths(recentEntries(entries, { program })))[0]).toBe('/home/Letter to the school.docx')
})

test('the best of a long list are kept, within the limit and the filters', async () => {
  const times = Array.from({ length: 3000 }, (_, at) => (at * 7) % 3000)
  const entries = times.map((time) => file(`/Box${time % 2}/${time}.${time % 3 ? 'pdf' : 'png'}`, time))
  entries.push({ ...file('/Box0', 9999), kind: 'folder' })
  const newest = async (filter: object) => (await recentEntries(entries, filter)).map(({ mtime }) => mtime)
  expect(await newest({ limit: 3 })).toEqual([2999, 2998, 2997])
  expect(await newest({ kind: 'image', root: ' box1 ', since: 2990 })).toEqual([2997, 2991])
  expect(await newest({ kind: 'folder' })).toEqual([9999])
  expect(await newest({ kind: 'all', limit: 500, since: Number.NaN })).toHaveLength(200)
  expect(await newest({ limit: 0 })).toHaveLength(50)
})
