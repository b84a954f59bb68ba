/** How far a tournament is: in figures, in a sentence, and as its event. */
import { hasEnded } from '../../common/studies.ts'
import { countNoun } from '../../common/text.ts'
import type { TournamentCounts, TournamentState } from '../../common/tournaments.ts'
import { errorLine, waitNote } from '../studies/run.ts'
import { matchesIn, type TournamentBracket, type TournamentRun, validIn } from './run.ts'

const outIn = ({ contestants }: TournamentBracket) =>
  contestants.filter(({ status }) => status === 'out').length

/** Until all have answered, all may still play. */
function matchesToPlay(bracket: TournamentBracket): number {
  const { length: size } = bracket.contestants
  const { length: valid } = validIn(bracket)
  return Math.max(0, (valid + outIn(bracket) === size ? valid : size) - 1)
}

export function countsOf({ cp: { brackets } }: TournamentRun): TournamentCounts {
  const sum = (count: (bracket: TournamentBracket) => number | boolean) =>
    brackets.reduce((all, bracket) => all + Number(count(bracket)), 0)
  const valid = sum((bracket) => validIn(bracket).length)
  const out = sum(outIn)
  const judged = brackets.flatMap(matchesIn).filter(({ winner }) => winner !== null)
  return {
    brackets: brackets.length,
    total: sum(({ contestants }) => contestants.length),
    answered: valid + out,
    valid,
    out,
    matchesDone: judged.length,
    fallbacks: judged.filter(({ by }) => by === 'fallback').length,
    matchesTotal: sum(matchesToPlay),
    champions: sum(({ champion }) => champion !== null),
    decided: sum(({ done }) => done),
  }
}

export function progressLine(run: TournamentRun, counts = countsOf(run)): string {
  const { status, stage, chatId } = run
  const { brackets, total, answered, out, matchesDone, matchesTotal, champions, decided } = counts
  if (status === 'stopped') return 'stopped'
  if (status === 'failed') return errorLine(run)
  if (status === 'done') {
    const place = chatId ? 'chat' : 'report'
    return `finished: ${countNoun(champions, 'champion')}, ${countNoun(matchesDone, 'match')} judged; the answer is in the ${place}`
  }
  if (stage === 'packing context') return 'packing the files into one shared context'
  if (stage === 'final answer')
    return `${brackets === 1 ? 'the bracket is' : `all ${brackets} brackets are`} decided; writing the final answer`
  if (stage === 'saving') return 'saving the report'

  const size = countNoun(brackets, 'bracket')
  if (answered === total)
    return `${size}: ${matchesDone} of ${countNoun(matchesTotal, 'match')} judged, ${decided} of ${brackets} decided`
  const more = `${out ? ` (${out} out)` : ''}${matchesDone ? `, ${countNoun(matchesDone, 'match')} judged` : ''}`
  return `${size}: ${answered} of ${total} contestants have answered${more}`
}

export function tournamentState(run: TournamentRun): TournamentState {
  const { id, name, chatId, status, stage, startedAt, endedAt, contestants, cp } = run
  const counts = countsOf(run)
  return {
    id,
    name,
    chatId,
    status,
    stage,
    startedAt,
    endedAt: (hasEnded(run) && endedAt) || null,
    ...counts,
    contestantsPer: contestants,
    tokens: cp.usage.prompt + cp.usage.completion,
    cost: cp.usage.cost,
    file: cp.file ?? null,
    line: progressLine(run, counts) + waitNote(run),
    vote: voteState(run),
  }
}

function voteState({ cp: { vote, final } }: TournamentRun): TournamentState['vote'] {
  if (!vote) return null
  const { finalists, judgeKey, humanWinner, expiresAt, decided } = vote
  return { finalists, judgeKey, humanWinner, expiresAt, decided, agreed: final?.agreed ?? null }
}
