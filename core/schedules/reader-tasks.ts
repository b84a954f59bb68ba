import { readerTask } from '../system/reader.ts'
import type events from './reader/events.ts'

export const CALENDAR_EVENTS = readerTask<typeof events>(new URL('./reader/events.ts', import.meta.url))
