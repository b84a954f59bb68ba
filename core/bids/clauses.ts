/** The requirements as models are given them, a line each, as far as the run's model has room. */
import { cutEnd } from '../../common/text.ts'
import { roomForReports } from '../agents/merge-task.ts'
import type { Window } from '../models/window.ts'
import { inParts } from '../studies/condense.ts'
import type { BidRequirement, Bids, LiveBid } from './run.ts'

/** What is written about the clauses is about as long as they are. */
const SHARE = 0.5

interface Clauses {
  /** Whole, some at a time. */
  parts: string[][]
  /** All at once, each cut to its share of the room. */
  shortened: string[]
}

export async function clausesFor(runs: Bids, run: LiveBid): Promise<Clauses> {
  const requirements = run.cp.requirements!
  const clauses = requirements.map(clauseOf)
  const room = SHARE * roomForReports(await windowOf(runs, run), clauses)
  const parts = inParts(clauses, room)
  const length = Math.floor(room / clauses.length)
  // Of a few words each, the section's number would take half.
  const shortened = requirements.map(({ id, text }) => cutEnd(`${id} ${text}`, length))
  return { parts, shortened: parts.length > 1 ? shortened : clauses }
}

export const windowOf = async ({ app: { models } }: Bids, { ladder }: LiveBid): Promise<Window> =>
  models.window(await models.info(ladder[0].ref))

const clauseOf = ({ id, section, deadline, must_have, text }: BidRequirement): string =>
  `${id} [${section}${deadline && `, deadline ${deadline}`}${must_have ? ', MUST HAVE' : ''}] ${text}`
