import { useEffect, useRef, useState } from 'react'
import { errorText } from '../../../common/errors.ts'
import type { FileIndexHit } from '../../../common/file-index.ts'
import { DAY } from '../../../common/time.ts'
import { api } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'

/** Milliseconds that the typing must rest. */
const REST = 150
const LIMIT = '50'

export interface Wanted {
  query: string
  kind: string
  /** How far back; 0 for any time. */
  days: number
  folder: string
}

function addressOf({ query, kind, days, folder }: Wanted): string {
  const q = query.trim()
  const parameters = new URLSearchParams({
    ...(kind !== 'all' && { kind }),
    ...(folder && { root: folder }),
    ...(days > 0 && { since: String(Date.now() - days * DAY) }),
    limit: LIMIT,
    ...(q && { q }),
  })
  return `/api/files/${q ? 'search' : 'recent'}?${parameters}`
}

/**
 * The files that fit, with the wish that they answer: they stay while a newer one is under way. It asks again
 * whenever the index has another list.
 */
export function useHits(wanted: Wanted): { hits: FileIndexHit[]; of: Wanted } | undefined {
  const [found, setFound] = useState<{ hits: FileIndexHit[]; of: Wanted }>()
  const list = useAppStore(({ fileIndex }) => `${fileIndex?.savedAt} ${fileIndex?.entries}`)
  const opening = useRef(wanted)

  // biome-ignore lint/correctness/useExhaustiveDependencies: another list gives other hits
  useEffect(() => {
    const stale = new AbortController()
    async function search() {
      const hits = await api<FileIndexHit[]>(addressOf(wanted), { signal: stale.signal }).catch((error) => {
        if (!stale.signal.aborted) useAppStore.getState().toast(errorText(error), 'bad')
        return []
      })
      if (!stale.signal.aborted) setFound({ hits, of: wanted })
    }
    const timer = setTimeout(search, wanted === opening.current ? 0 : REST)
    return () => {
      clearTimeout(timer)
      stale.abort()
    }
  }, [wanted, list])
  return found
}
