/** An action that waits until the PC is online. */
export interface OutboxItem {
  id: string
  kind: 'chat-send' | 'agent-start' | 'tool'
  chatId: string | null
  payload: Record<string, any>
  owner: string | null
  attempts: number
  /** Why the last attempt failed. */
  error?: string
  nextAt: number
  /** The order in which items go out. */
  createdAt: number
  status: 'waiting' | 'sending'
}
