import type { Live, StagedRun } from '../studies/run.ts'
import type { StudyRuns } from '../studies/study-runs.ts'

/** What the usage ledger files a run's calls under, and the source of its notes. */
export const KIND = 'fan-out'

/** One big request, split into branches that are researched, voted on and merged by swarms of agents. */
export interface FanOutRun extends StagedRun {
  /** The topics that the person listed; without any, the goal is split into `branchCount`. */
  branches: string[]
  branchCount: number
  /** For each branch: prompt engineers, researchers, and the items that the council keeps. */
  engineers: number
  agentsPerBranch: number
  bestPerBranch: number
  /** Further fields of every item, in words for the researchers. */
  itemFields: string
  instructions: string
  contextPaths: string[]
  /** What is to be done with the results once the person allows it; empty for nothing. */
  deploy: string
  deployTools: string[]
  cp: StagedRun['cp'] & Checkpoint
}

/** Where there is a list for each branch, they stand in the order of `branches`. */
interface Checkpoint {
  branches?: Branch[]
  /** Usable prompts of all engineers, before duplicates were dropped. */
  promptCount?: number
  picked?: Assignment[][]
  items?: Item[][]
  best?: BranchResult[]
  report?: string
  /** The output folder, once its files are written. */
  dir?: string
  /** What deploying will do, as the person was told. */
  plan?: string
  decision?: 'allow' | 'deny'
  deployAgentId?: string
}

export interface Branch {
  name: string
  goal: string
}

export interface Assignment {
  focus: string
  prompt: string
  /** Another researcher has it already. */
  again?: boolean
}

/** One finding, as a researcher wrote it. Only a `title` is sure to be there. */
export type Item = Record<string, unknown>

export interface PickedItem extends Item {
  rank: number
  votes: number
  score: number
  /** The members' reasons. */
  council: string[]
  /** The sources of the item's duplicates. */
  extraSources: string[]
}

export interface BranchResult {
  branch: string
  goal: string
  /** The best first. */
  items: PickedItem[]
}

export type FanOuts = StudyRuns<FanOutRun>
export type LiveFanOut = Live<FanOutRun>
