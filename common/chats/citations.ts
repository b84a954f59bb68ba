import { codeApart } from '../markdown.ts'

/** One numbered source of an answer. */
export interface CitationSource {
  /** The source's number, from 1 in the order of registration; it never changes once given. */
  n: number
  id: string
  kind: 'web' | 'file' | 'attachment'
  title: string
  url: string | null
  /** The host without "www.", or empty. */
  domain: string
  fileName: string | null
  fileId: string | null
  snippet: string
  excerpt: string
  seenAt: number
  verified: boolean
}

/** A marker: a source's number in square brackets. */
const CITATION_RE = /\[(\d+)\]/g
const CODE_BLOCK = /(```[\s\S]*?```)/

type CitationPiece =
  | { type: 'text'; text: string }
  | { type: 'citation'; n: number; source: CitationSource; raw: string }
  | { type: 'unverified'; n: number; raw: string }

/** The sources of a message; passages of a local library stand among them without a number. */
type Sources = readonly object[] | null | undefined

/** Which markers of a text name a source, and which do not. */
export function validateMarkers(text: string, sources: Sources) {
  const known = new Set(byNumber(sources).keys())
  const cited = new Set(Array.from((text ?? '').matchAll(CITATION_RE), ([, digits]) => Number(digits)))
  const unverified = [...cited.difference(known)].sort((a, b) => a - b)
  return { valid: cited.intersection(known), unverified, known }
}

/** Cuts an answer's text at its markers. Those in code blocks stay text. */
export function parseCitations(text: string, sources: Sources): CitationPiece[] {
  const known = byNumber(sources)
  const pieces: CitationPiece[] = []
  const addText = (part: string) => part && pieces.push({ type: 'text', text: part })
  for (const part of (text ?? '').split(CODE_BLOCK)) {
    if (part.startsWith('```')) {
      addText(part)
      continue
    }
    let end = 0
    for (const { 0: raw, 1: digits, index } of part.matchAll(CITATION_RE)) {
      addText(part.slice(end, index))
      const n = Number(digits)
      const source = known.get(n)
      pieces.push(source ? { type: 'citation', n, source, raw } : { type: 'unverified', n, raw })
      end = index + raw.length
    }
    addText(part.slice(end))
  }
  return pieces
}

export function citationChipTitle(source?: CitationSource | null): string {
  if (!source) return ''
  return source.domain ? `${source.domain} — ${source.title}` : source.title
}

export function formatCitation(source?: CitationSource | null): string {
  if (!source) return ''
  return `[${source.n}] ${source.title}${source.url ? ` — ${source.url}` : ''}`
}

/**
 * A marker, or several in one pair of brackets, with the blank before it. Code and JSON come first, since none counts
 * there, and so does a list that is the whole text.
 */
const MARKER_OR_CODE = /(`[^`\n]*`|\{\s*"[\s\S]*\}|^\s*\[[\d,\s]*\]\s*$)| ?\[(\d+(?:, ?\d+)*)\](?!\()/g

/**
 * A text for whoever has not its list of sources, where the numbers would mean nothing or something else: links take
 * their place. Numbers that are no source's are the text's own, as in "[1932] AC 562", and so are all in JSON.
 */
export function citedByAddress(text: string, sources: Sources): string {
  const known = byNumber(sources)
  if (!known.size) return text
  const link = (n: number) => {
    const { url, domain, title } = known.get(n)!
    if (!url) return ` (${title})`
    return ` [${domain || title}](${url.replaceAll('(', '%28').replaceAll(')', '%29')})`
  }
  const cite = (raw: string, code?: string, list = '') => {
    const numbers = list.split(',').map(Number)
    return !code && numbers.every((n) => known.has(n)) ? numbers.map(link).join('') : raw
  }
  return codeApart(text)
    .map((piece, index) => (index % 2 ? piece : piece.replace(MARKER_OR_CODE, cite)))
    .join('')
}

function byNumber(sources: Sources): Map<number, CitationSource> {
  const numbered = (sources ?? []).filter((source): source is CitationSource => 'n' in source)
  return new Map(numbered.map((source) => [source.n, source]))
}
