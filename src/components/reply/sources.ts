import { File, Globe, type LucideIcon, Paperclip } from 'lucide-react'
import type { CitationSource } from '../../../common/chats/citations.ts'
import type { AssistantMessage } from '../../../common/chats/messages.ts'
import { isRecord } from '../../../common/records.ts'

/** The numbered sources of a message; passages of a local library stand among them without a number. */
export const citationsOf = (sources: AssistantMessage['sources']): CitationSource[] =>
  (sources ?? []).filter((source): source is CitationSource => isRecord(source) && 'n' in source)

export const sourceKindIcons: Record<CitationSource['kind'], LucideIcon> = {
  web: Globe,
  file: File,
  attachment: Paperclip,
}

export const sourceKindLabel = ({ kind }: CitationSource) =>
  kind === 'web' ? 'Web' : kind === 'attachment' ? 'Attachment' : 'File'
