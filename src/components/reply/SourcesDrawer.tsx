import type { AssistantMessage } from '../../../common/messages.ts'

export interface SourcesDrawerProps {
  open: boolean
  onClose(): void
  /** The message's sources as they stand; those with a number are listed. */
  sources?: AssistantMessage['sources']
  /** The number to show first. */
  selectedN?: number | null
  onSelect?(n: number): void
  chatId?: string
}

/** The numbered sources of one answer, with what each of them said. */
export function SourcesDrawer(_: SourcesDrawerProps) {
  return null
}
