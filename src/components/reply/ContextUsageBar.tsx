export interface ContextUsageBarProps {
  chatId?: string | null
  /** The chat is answering. */
  busy?: boolean
}

/** How full the model's context is, with the checkpoints that keep it from overflowing. */
export function ContextUsageBar(_: ContextUsageBarProps) {
  return null
}
