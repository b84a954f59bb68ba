import { readerTask } from '../system/reader.ts'
import type lines from './reader/lines.ts'
import type list from './reader/list.ts'
import type matchingLines from './reader/matching-lines.ts'
import type replace from './reader/replace.ts'
import type search from './reader/search.ts'

const file = (name: string) => new URL(`./reader/${name}.ts`, import.meta.url)

export const FILE_LINES = readerTask<typeof lines>(file('lines'))
export const FOLDER_LISTING = readerTask<typeof list>(file('list'))
export const MATCHING_LINES = readerTask<typeof matchingLines>(file('matching-lines'))
export const REPLACE_TEXT = readerTask<typeof replace>(file('replace'))
export const FILE_SEARCH = readerTask<typeof search>(file('search'), { slow: true })
