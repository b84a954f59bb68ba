import type { CitationSource } from '../../../common/citations.ts'
import type { AssistantMessage } from '../../../common/messages.ts'

/** The numbered sources of a message; passages of a local library stand among them without a number. */
export const citationsOf = (sources: AssistantMessage['sources']): CitationSource[] =>
  (sources ?? []).filter((source): source is CitationSource => 'n' in source)
