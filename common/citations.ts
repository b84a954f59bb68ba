/** One numbered source of an answer. */
export interface CitationSource {
  /** From 1, in the order of registration; never changes once given. */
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
