import { useRef } from 'react'
import { errorText } from '../../../common/errors.ts'
import {
  SEARCH_TYPES,
  type SearchAnswer,
  type SearchResult,
  type SearchType,
} from '../../../common/search.ts'
import { api } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { useAnswer } from '../widgets/answers.ts'

const LIMIT = '50'

export interface Found {
  query: string
  /** The hits in the order in which they are shown, group after group. */
  results: SearchResult[]
  /** None of them holds all of the words. */
  isNear?: boolean
  /** The results are those of the search before. */
  hasFailed?: boolean
}

/** The latest answer; undefined before the first one, and while nothing is asked. */
export function useResults(query: string, type: SearchType | null): Found | undefined {
  const last = useRef<SearchResult[]>([])
  if (!query) last.current = []
  const question = query && `${new URLSearchParams({ q: query, limit: LIMIT, ...(type && { type }) })}`
  return useAnswer(question, async (question, signal): Promise<Found> => {
    try {
      const { results, isNear } = await api<SearchAnswer>(`/api/search?${question}`, { signal })
      last.current = SEARCH_TYPES.flatMap((group) => results.filter((hit) => hit.type === group))
      return { query, results: last.current, isNear }
    } catch (error) {
      if (!signal.aborted) useAppStore.getState().toast(errorText(error), 'bad')
      return { query, results: last.current, hasFailed: true }
    }
  })
}
