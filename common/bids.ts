/** A bid pack: tender documents become a proposal, with a matrix that shows which requirements it meets. */
import type { StudyState } from './studies.ts'

export const BID_FILES = ['proposal.md', 'compliance-matrix.csv', 'pricing.csv', 'source-map.json'] as const

/** The text of each file. */
export type BidFiles = Record<(typeof BID_FILES)[number], string>

export interface BidState extends StudyState {
  /** How many requirements have been extracted. */
  requirements: number
  /** How many per cent of the must-have requirements are met; 0 until the matrix stands. */
  coverage: number
  owner: string | null
}

export interface BidWithFiles extends BidState {
  files: Partial<BidFiles>
}
