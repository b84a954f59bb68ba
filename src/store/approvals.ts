import type { ApprovalDecision, ApprovalRequest } from '../../common/approvals.ts'
import { post } from '../api/client.ts'
import { atStart, type Slice } from './state.ts'

interface ApprovalsSlice {
  /** Questions that wait for the person, the newest last. They go when the event says that they are answered. */
  approvals: ApprovalRequest[]
}

export const answerApproval = (id: string, decision: ApprovalDecision) =>
  post(`/api/approvals/${id}`, { decision })

atStart({ take: ({ approvals }) => ({ approvals }) })

export const approvals: Slice<ApprovalsSlice> = () => ({ approvals: [] })
