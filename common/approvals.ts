import type { RiskName, ToolArgs } from './tools.ts'

/** One open question to the person. */
export interface ApprovalRequest {
  id: string
  tool: string
  risk: RiskName
  args: ToolArgs
  summary: string
  /** What of others the model has read since the person's last message, unless the summary tells it. */
  readFrom?: string
  createdAt: number
  chatId: string | null
  agentId: string | null
  agentName: string | null
  via?: string
  owner?: string
  labels?: { allow: string; deny: string }
  /** Organisations: allowing means "allow all for 30 days". */
  allowAll?: boolean
  /** Organisations: the tool runs on the member's linked PC `pc`, or on their default one. */
  remotePc?: boolean
  pc?: string | null
}

/** What the person answers; the side that waits gets "allow" or "deny". */
export type ApprovalDecision = 'allow' | 'always' | 'deny'
