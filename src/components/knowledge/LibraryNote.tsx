import type { LibrarySource } from '../../../common/chats/messages.ts'
import { isRecord } from '../../../common/records.ts'
import { later } from '../../slots/later.ts'
import type { AnswerProps } from '../../slots/messages.ts'

const LibrarySources = later(() => import('./LibrarySources.tsx'), 'LibrarySources')

/** Under an answer that was given passages to read. */
export function LibraryNote({ message }: AnswerProps) {
  const sources = message.sources?.filter(
    (source): source is LibrarySource => isRecord(source) && 'libraryId' in source,
  )
  return !!sources?.length && <LibrarySources sources={sources} />
}
