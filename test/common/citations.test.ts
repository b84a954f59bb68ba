import { describe, expect, it } from 'vitest'
import {
  type CitationSource,
  citationChipTitle,
  citedByAddress,
  formatCitation,
  parseCitations,
  validateMarkers,
} from '../../common/chats/citations.ts'

describe('markers', () => {
  const source = { n: 1, title: 'A page', url: 'https://www.a.org/x', domain: 'a.org' }
  const sources = [source as CitationSource]

  it('cut a text into pieces, but not inside code', () => {
    expect(parseCitations('A [1] B [2]```\n[1]\n```', sources)).toEqual([
      { type: 'text', text: 'A ' },
      { type: 'citation', n: 1, source: sources[0], raw: '[1]' },
      { type: 'text', text: ' B ' },
      { type: 'unverified', n: 2, raw: '[2]' },
      { type: 'text', text: '```\n[1]\n```' },
    ])
    expect(parseCitations('', sources)).toEqual([])
  })

  it('count everywhere when they are checked', () => {
    const { valid, unverified } = validateMarkers('[9] ```[1]``` [3] [9]', [
      ...sources,
      { file: 'a', text: 'b' },
    ])
    expect([...valid]).toEqual([1])
    expect(unverified).toEqual([3, 9])
  })

  it('become links for whoever has not the sources', () => {
    const all = [
      ...sources,
      { n: 2, title: 'Tea_(drink)', url: 'https://b.org/Tea_(drink)', domain: 'b.org' },
      { n: 3, title: 'notes.txt', url: null },
    ] as CitationSource[]
    expect(citedByAddress('Green [1][2]. Mine [3], [9]. In [0, 1]; `a[1]` [1](x)\n```\n[1]\n```', all)).toBe(
      'Green [a.org](https://www.a.org/x) [b.org](https://b.org/Tea_%28drink%29). Mine (notes.txt), [9]. In [0, 1]; `a[1]` [1](x)\n```\n[1]\n```',
    )
    expect(citedByAddress('Green [1, 3].', all)).toBe('Green [a.org](https://www.a.org/x) (notes.txt).')
    for (const own of [
      'The prices:\n[{"prices": [1], "pairs": [[1], [2]]}]',
      '[1932] AC 562',
      'In [0, 1]',
      '[1, 2]',
    ])
      expect(citedByAddress(own, all)).toBe(own)
    expect(citedByAddress('So [1].\n[1] My own list', [])).toBe('So [1].\n[1] My own list')
  })

  it('have titles', () => {
    expect(citationChipTitle(sources[0])).toBe('a.org — A page')
    expect(formatCitation(sources[0])).toBe('[1] A page — https://www.a.org/x')
    expect(citationChipTitle(null)).toBe('')
  })
})
