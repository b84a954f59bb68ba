import { useState } from 'react'
import type { CitationSource } from '../../../common/chats/citations.ts'
import { errorText } from '../../../common/errors.ts'
import { post } from '../../api/client.ts'

const FAILED = 'Fetch failed'

interface Excerpt {
  snippet: string
  seenAt: number
}

type Reply = { ok: true; snippet?: string; seenAt?: number } | { ok: false; error?: string }

/** Fresh excerpts of sources, kept for as long as the drawer's place exists. */
export function useExcerpts(chatId?: string) {
  const [fetched, setFetched] = useState<Record<number, Excerpt>>({})
  const [isFetching, setFetching] = useState(false)
  const [error, setError] = useState('')

  const refetch = async ({ n, id, url }: CitationSource) => {
    if (!url) return
    setFetching(true)
    setError('')
    try {
      const body = { url, sourceId: id, chatId }
      const reply = await post<Reply>('/api/citations/refetch', body)
      if (!reply.ok) return setError(reply.error || FAILED)
      const { snippet, seenAt = Date.now() } = reply
      if (!snippet) return setError('No excerpt returned')
      setFetched((known) => ({ ...known, [n]: { snippet, seenAt } }))
    } catch (error) {
      setError(errorText(error) || FAILED)
    } finally {
      setFetching(false)
    }
  }
  return { fetched, isFetching, error, refetch, forgetError: () => setError('') }
}
