import { readerTask } from '../system/reader.ts'
import type excerpt from './reader/excerpt.ts'
import type hits from './reader/hits.ts'
import type htmlToMarkdown from './reader/page.ts'

const file = (name: string) => new URL(`./reader/${name}.ts`, import.meta.url)

export const PAGE_EXCERPT = readerTask<typeof excerpt>(file('excerpt'))
export const SEARCH_HITS = readerTask<typeof hits>(file('hits'), { apart: true })
export const PAGE_TEXT = readerTask<typeof htmlToMarkdown>(file('page'), { apart: true, slow: true })
