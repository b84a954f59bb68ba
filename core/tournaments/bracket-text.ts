/** A bracket as Markdown, as far as it has come. */
import { countNoun, lines, oneLine, paragraphs } from '../../common/text.ts'
import { agreementText, evidenceCount } from './agreement.ts'
import { confidenceOf } from './answers.ts'
import {
  overruledIn,
  type TournamentBracket,
  type TournamentContestant,
  type TournamentMatch,
  type TournamentRun,
} from './run.ts'
import { durationText, tag } from './wording.ts'

const facts = (...all: unknown[]) => all.filter(Boolean).join(', ')
/** Reasons that were cut hold line breaks, which would end the list. */
const item = (text: string) => `- ${oneLine(text)}`

export function bracketText(run: TournamentRun, bracket: TournamentBracket, { withPoints = false } = {}) {
  const { contestants, rounds, done } = bracket
  return paragraphs(
    lines(
      `**Contestants (${contestants.length})**`,
      ...contestants.map((contestant) => item(`${tag(contestant.i)}, ${standing(contestant)}`)),
    ),
    ...rounds.map(({ matches, bye }, r) =>
      lines(
        `**Round ${r + 1}**`,
        ...matches.map((match) => item(`${tag(match.a)} vs ${tag(match.b)}: ${outcome(match)}`)),
        bye !== null && item(`${tag(bye)}: bye`),
      ),
    ),
    done && lines(championLine(run, bracket), ...(withPoints ? pointLines(bracket) : [])),
  )
}

function standing({ status, tries, model, ms, answer, why }: TournamentContestant): string {
  if (status === 'out') return `out: ${why}`
  if (status !== 'valid') return status
  const confidence = confidenceOf(answer)
  return facts(
    tries === 2 ? 'valid (on the retry)' : 'valid',
    model,
    ms !== undefined && durationText(ms),
    countNoun(evidenceCount(answer), 'evidence item'),
    confidence && `confidence ${confidence}`,
  )
}

function outcome({ winner, by, model, ms, reason }: TournamentMatch): string {
  if (winner === null) return 'not judged yet'
  const how =
    by === 'judge' ? facts('judge', model, ms !== undefined && durationText(ms)) : 'evidence fallback'
  return `**${tag(winner)} wins** (${how}). ${reason}`
}

function championLine(run: TournamentRun, bracket: TournamentBracket): string {
  if (bracket.champion === null) return '**No champion:** every answer failed.'
  const overruled = overruledIn(run, bracket)
  const vote = overruled === null ? '' : ` Picked in the vote over the judges' champion, ${tag(overruled)}.`
  return `**Champion: ${tag(bracket.champion)}.**${vote} Agreement: ${agreementText(bracket.agreement)}.`
}

const pointLines = ({ agreement }: TournamentBracket) =>
  agreement?.points.map(({ point, backers }) =>
    item(`backed by ${backers} of ${agreement.others}: ${point}`),
  ) ?? []
