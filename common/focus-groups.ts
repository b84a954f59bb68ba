/** A focus group: many simulated people try one thing, and a moderator merges what they find. */
import type { WAITING_FOR_VOTE } from './studies.ts'

export interface FocusGroupFinding {
  id: string
  title: string
  severity: number
  /** Where the finding was made; may be empty. */
  page: string
  dropped?: boolean
  humanConfirmed?: boolean
}

export interface FocusGroupVote {
  /** The ids of the findings that stay; null until the person has voted. */
  keep: string[] | null
  expiresAt: number
  /** The vote was closed without the person. */
  timedOut?: boolean
}

/** The windows hear of a focus group only for its vote. */
export interface FocusGroupState {
  id: string
  stage: typeof WAITING_FOR_VOTE
  findings: FocusGroupFinding[]
  vote: FocusGroupVote
  expiresAt: number
}

export const isVoteOpen = ({ vote }: FocusGroupState): boolean =>
  !vote.keep && !vote.timedOut && Date.now() < vote.expiresAt
