import { type CitationSource, formatCitation } from '../../common/chats/citations.ts'
import { baseName } from '../../common/files.ts'
import { isRecord } from '../../common/records.ts'
import { cutEnd } from '../../common/text.ts'

const MAX_SOURCES_PER_MESSAGE = 50
const MAX_SNIPPET_CHARS = 2000
const MAX_TITLE = 300

/** What tools offer as a source. Names and types are theirs, so every field is read with care. */
type SourceCandidate = Record<string, unknown>

/** The form in which two addresses of the same page are equal. */
function normalizeUrl(address: unknown): string {
  const text = plainText(address)
  if (!URL.canParse(text)) return text.split('#')[0].trim()
  const url = new URL(text)
  url.hash = ''
  return url.href.replace(/\/$/, '')
}

function domainOf(address: unknown): string {
  const text = plainText(address)
  return URL.canParse(text) ? new URL(text).hostname.replace(/^www\./, '') : ''
}

/** Adds new sources to a copy of the registry. A number once given never changes. */
export function registerSources(
  existing: readonly CitationSource[] | null | undefined,
  candidates: readonly unknown[] | null | undefined,
): CitationSource[] {
  const sources = [...(existing ?? [])]
  addSources(sources, candidates ?? [])
  return sources
}

/** Adds new sources to the registry itself, and tells which of its sources the candidates are. */
export function addSources(sources: CitationSource[], candidates: readonly unknown[]): CitationSource[] {
  const known = new Map(
    sources.flatMap((source) => keysOf(source.url, source.fileId).map((key) => [key, source] as const)),
  )
  const found = new Set<CitationSource>()
  // Only some of a chat's sources may be here, so their count is no free number.
  let last = Math.max(0, ...sources.map(({ n }) => n))
  for (const candidate of candidates) {
    if (!isRecord(candidate)) continue
    const url = first(candidate, 'url', 'href')
    const fileId = first(candidate, 'fileId', 'file_id', 'fileID')
    const path = first(candidate, 'path', 'filePath')
    const keys = keysOf(url, fileId)
    if (!keys.length && path) keys.push(`path:${path}`)
    const earlier = known.get(keys[0])
    if (earlier) found.add(earlier)
    if (earlier || sources.length >= MAX_SOURCES_PER_MESSAGE) continue
    if (!keys.length && !first(candidate, 'fileName', 'title', 'snippet', 'excerpt')) continue
    const source = newSource(candidate, ++last, { url, fileId, path })
    sources.push(source)
    found.add(source)
    for (const key of keys) known.set(key, source)
  }
  return [...found]
}

/**
 * Tells the model the numbers of a result's sources: every search counts its hits from 1 again. They stand
 * first, where they stay when the result is shortened.
 */
export function withSources(result: string, sources: CitationSource[]): string {
  if (!sources.length) return result
  return [
    'Sources of this result, to cite by these numbers:',
    ...sources.map(formatCitation),
    '',
    result,
  ].join('\n')
}

function newSource(
  candidate: SourceCandidate,
  n: number,
  { url, fileId, path }: { url: string; fileId: string; path: string },
): CitationSource {
  const kind = KINDS.find((name) => name === candidate.kind) ?? (url ? 'web' : fileId ? 'attachment' : 'file')
  const domain = domainOf(url)
  const fileName =
    first(candidate, 'fileName') || (kind === 'web' ? '' : baseName(path || first(candidate, 'title')))
  const title = first(candidate, 'title', 'name') || fileName || domain || url || 'Source'
  const snippet = cut(first(candidate, 'snippet', 'excerpt', 'text'))
  return {
    n,
    id: first(candidate, 'id', 'sourceId') || `src_${n}`,
    kind,
    title: title.slice(0, MAX_TITLE),
    url: url || null,
    domain,
    fileName: fileName || null,
    fileId: fileId || null,
    snippet,
    excerpt: snippet,
    seenAt: Number(candidate.seenAt || candidate.fetchedAt) || Date.now(),
    verified: true,
  }
}

const KINDS = ['web', 'file', 'attachment'] as const

const keysOf = (url: string | null, fileId: string | null) => [
  ...(url ? [`web:${normalizeUrl(url)}`] : []),
  ...(fileId ? [`file:${fileId}`] : []),
]

/** The sources that a tool's result names, or that can be read out of its text. */
export function extractCandidates(
  toolName: string,
  resultText: string,
  args: Record<string, any> = {},
  meta: Record<string, unknown> | null = null,
): SourceCandidate[] {
  if (Array.isArray(meta?.sources)) return [...meta.sources]
  const text = resultText ?? ''
  switch (toolName) {
    case 'web_search':
      return searchResults(text)
    case 'web_fetch':
      return fetchedPage(text, args)
    case 'read_file':
      return readFile(text, args)
    case 'saveUpload':
    case 'save_upload':
      return []
    default:
      return attachments(args)
  }
}

/** Results stand in blocks with an empty line between them, below a heading. */
function searchResults(text: string): SourceCandidate[] {
  return text
    .split(/\n{2,}/)
    .slice(1)
    .flatMap((block) => {
      const url = block.match(/https?:\/\/[^\s)\]]+/)?.[0]
      if (!url) return []
      const [title, ...lines] = block.split('\n').flatMap((line) => line.trim() || [])
      return {
        kind: 'web',
        title: title.replace(/^\d+\.\s*/, '') || domainOf(url),
        url,
        snippet: lines.filter((line) => !/^https?:\/\//.test(line)).join(' '),
        seenAt: Date.now(),
      }
    })
}

function fetchedPage(text: string, args: Record<string, any>): SourceCandidate[] {
  const heading = text.match(/^#+(.*)$/m)?.[1].trim()
  const url = text.match(/^URL:[ \t]*(\S+)/m)?.[1] || plainText(args.url)
  if (!heading && !url) return []
  const body = text.search(/\n\s*\n/)
  return [
    {
      kind: 'web',
      title: heading || domainOf(url) || url || 'Source',
      url: url || null,
      snippet: cut(body < 0 ? text : text.slice(body)),
      seenAt: Date.now(),
    },
  ]
}

function readFile(text: string, args: Record<string, any>): SourceCandidate[] {
  const path = first(args, 'path', 'file')
  if (!path) return []
  const name = baseName(path)
  return [{ kind: 'file', title: name, fileName: name, path, snippet: cut(text), seenAt: Date.now() }]
}

function attachments(args: Record<string, any>): SourceCandidate[] {
  if (!Array.isArray(args?.attachments)) return []
  return args.attachments.filter(isRecord).map(({ id, name }) => ({
    kind: 'attachment',
    title: name || 'Attachment',
    fileName: name || null,
    fileId: id || null,
    snippet: '',
    seenAt: Date.now(),
  }))
}

const plainText = (value: unknown) =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trim() : ''

/** The first of these fields that holds text. */
function first(record: Record<string, unknown>, ...names: string[]): string {
  for (const name of names) {
    const text = plainText(record[name])
    if (text) return text
  }
  return ''
}

const cut = (text: string) => cutEnd(text.trim(), MAX_SNIPPET_CHARS)
