/** A tournament: many answers to one prompt meet pair by pair before a judge, until one is left. */
import type { StudyState } from './studies.ts'

/** An answer as the person sees it in the vote. */
export interface VoteFinalist {
  key: string
  label: string
  answer: string
  avoidingRealNames: true
}

export interface OpenVote {
  finalists: VoteFinalist[]
  /** The finalist that the judges made champion. */
  judgeKey: string
  /** The finalist that the person picked. */
  humanWinner: string | null
  expiresAt: number
  decided: boolean
}

/** The counts of all brackets together. */
export interface TournamentCounts {
  brackets: number
  /** Contestants: all, those that are valid or out, and each of the two. */
  total: number
  answered: number
  valid: number
  out: number
  matchesDone: number
  /** Matches that no judge decided. */
  fallbacks: number
  matchesTotal: number
  /** Brackets: those with a champion, and those that are over. */
  champions: number
  decided: number
}

export interface TournamentState extends StudyState, TournamentCounts {
  chatId: string | null
  contestantsPer: number
  tokens: number
  cost: number
  /** `agreed` comes with the final answer: the judges' champion stayed. */
  vote: (OpenVote & { agreed: boolean | null }) | null
}
