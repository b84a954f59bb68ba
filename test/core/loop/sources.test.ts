import { describe, expect, it } from 'vitest'
import { extractCandidates, registerSources } from '../../../core/loop/sources.ts'

const page = (url: string, title = 'Page') => ({ url, title })

describe('the registry of sources', () => {
  it('knows a page again by its address, and keeps its number', () => {
    const first = registerSources(null, [
      page('https://Example.com/a/'),
      page('HTTPS://example.com/a#part'),
      page('https://example.com/A'),
    ])
    expect(first.map(({ n, url }) => [n, url])).toEqual([
      [1, 'https://Example.com/a/'],
      [2, 'https://example.com/A'],
    ])
    const second = registerSources(first, [page('https://www.other.org/'), page('https://example.com/a')])
    expect(second.map(({ n, domain }) => [n, domain])).toEqual([
      [1, 'example.com'],
      [2, 'example.com'],
      [3, 'other.org'],
    ])
    expect(first).toHaveLength(2)
  })

  it('gives no number twice, though some sources were left out', () => {
    const all = registerSources(null, [page('https://a.org'), page('https://b.org'), page('https://c.org')])
    expect(registerSources(all.slice(1), [{ fileId: 'f' }]).map(({ n }) => n)).toEqual([2, 3, 4])
  })

  it('knows an attachment by its file, and a path within one batch only', () => {
    const batch = [{ fileId: 'f' }, { fileId: 'f' }, { path: '/home/a.txt' }, { path: '/home/a.txt' }]
    const once = registerSources([], batch)
    expect(once.map(({ kind, title }) => [kind, title])).toEqual([
      ['attachment', 'Source'],
      ['file', 'a.txt'],
    ])
    expect(registerSources(once, batch)).toHaveLength(3)
  })

  it('takes at most 50 and skips what is no source', () => {
    const many = Array.from({ length: 60 }, (_, i) => page(`https://example.com/${i}`))
    const full = registerSources([], [null, 'text', {}, { name: 'only a name' }, ...many])
    expect(full).toHaveLength(50)
    expect(registerSources(full, [page('https://new.org')])).toEqual(full)
  })

  it('cuts long texts and fills in what is missing', () => {
    const candidate = { title: 't'.repeat(400), text: 's'.repeat(2001), fetchedAt: 5 }
    const [source] = registerSources([], [candidate])
    expect(source).toMatchObject({ id: 'src_1', kind: 'file', url: null, domain: '', seenAt: 5 })
    expect(source.title).toHaveLength(300)
    expect(source.snippet).toBe(`${'s'.repeat(1999)}…`)
  })
})

describe('sources of a tool result', () => {
  it('stand in the results of a search, block by block', () => {
    const text = [
      'Results for "x":',
      '1. First\n   https://a.org/1\n   one\n   line',
      '2. No address here',
      '3. Third\nhttps://b.org/3',
    ].join('\n\n')
    expect(extractCandidates('web_search', text)).toMatchObject([
      { title: 'First', url: 'https://a.org/1', snippet: 'one line' },
      { title: 'Third', url: 'https://b.org/3', snippet: '' },
    ])
  })

  it.each([
    [
      'a page',
      'web_fetch',
      '# Title\nURL: https://a.org/x\n\nThe body',
      {},
      { title: 'Title', url: 'https://a.org/x', snippet: 'The body' },
    ],
    [
      'a page without a head',
      'web_fetch',
      'Plain',
      { url: 'https://a.org/y' },
      { title: 'a.org', url: 'https://a.org/y', snippet: 'Plain' },
    ],
    [
      'a file',
      'read_file',
      'text',
      { path: 'C:\\docs\\plan.md' },
      { kind: 'file', fileName: 'plan.md', snippet: 'text' },
    ],
    [
      'attachments',
      'send_mail',
      'sent',
      { attachments: [{ id: 'f', name: 'a.pdf' }] },
      { kind: 'attachment', fileId: 'f', title: 'a.pdf' },
    ],
  ])('come from %s', (_, tool, text, args, expected) => {
    expect(extractCandidates(tool, text, args)).toMatchObject([expected])
  })

  it('are those that the tool itself names, where it does', () => {
    const sources = [{ url: 'https://a.org' }]
    expect(extractCandidates('web_search', 'x', {}, { sources })).toEqual(sources)
    expect(extractCandidates('save_upload', 'x', { attachments: [{ id: 'f' }] })).toEqual([])
    expect(extractCandidates('web_fetch', 'no address, no title')).toEqual([])
  })
})
