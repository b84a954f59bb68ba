/** The request of the last call: the champions, and how they came to be. */

import { clampTo } from '../../common/numbers.ts'
import { lines, paragraphs, truncate } from '../../common/text.ts'
import { leadModel } from '../studies/run.ts'
import { agreementText } from './agreement.ts'
import {
  type LiveTournament,
  loserOf,
  overruledIn,
  type TournamentBracket,
  type TournamentMatch,
  type TournamentRun,
  validIn,
} from './run.ts'
import { tag } from './wording.ts'

/** Characters: of the whole request, of all answers however large the attachments are, and of one answer. */
const REQUEST = 3_000_000
const LEAST_FOR_ANSWERS = 200_000
const ONE_ANSWER = { least: 3000, most: 80_000 }

export const championsOf = ({ cp }: TournamentRun) => cp.brackets.filter(({ champion }) => champion !== null)

export const titleOf = ({ cp: { brackets } }: TournamentRun, bracket: TournamentBracket) =>
  brackets.length > 1 ? `Reader ${brackets.indexOf(bracket) + 1}: ${bracket.label}` : 'Champion'

export function answerBudget(attachedChars: number, champions: number): number {
  const share = Math.floor(Math.max(LEAST_FOR_ANSWERS, REQUEST - attachedChars) / champions)
  return clampTo(share, ONE_ANSWER)
}

export function finalPrompt(run: LiveTournament): string {
  const { brackets, attachments } = run.cp
  const champions = championsOf(run)
  const attached = attachments.reduce((sum, file) => sum + (file.chars ?? file.size), 0)
  const budget = answerBudget(attached, champions.length)
  const empty = brackets.map(
    ({ champion, label }, b) =>
      champion === null && `Reader ${b + 1} (${label}) has no champion: every answer failed.`,
  )
  return paragraphs(
    lines(introduction(run), `Goal: ${run.goal}`),
    lines(
      'Write the most accurate full answer for the goal, in Markdown, with these sections:',
      ...(brackets.length > 1 ? RECONCILING : POLISHING),
      attachments.length
        ? 'Use the attached files to settle conflicts. Do not add facts that no answer or file supports.'
        : 'Do not add facts that no answer supports.',
    ),
    lines(...empty),
    '# Champions',
    champions.map((bracket) => championBlock(run, bracket, budget)).join('\n\n---\n\n'),
  )
}

function introduction(run: LiveTournament): string {
  const { brackets, today } = run.cp
  const model = leadModel(run.ladder).name
  const field = `${run.contestants} contestants (${model}, answering in structured JSON)`
  if (brackets.length > 1)
    return `Reconcile a response tournament run by Brennic AI. Today is ${today}. ${brackets.length} readers each sent their own prompt to ${field}. Each reader's answers fought a single-elimination bracket in which ${model} judges picked the better answer of each pair against the goal. Below are the champions, with the judges' reasons and how many contestants agreed with each.`
  const second = overruledIn(run, brackets[0]) === null ? 'the runner-up from the final' : 'the runner-up'
  return `Finish a response tournament run by Brennic AI. Today is ${today}. ${field} answered the prompt on their own and fought a single-elimination bracket, judged by ${model} against the goal. Below are the champion, ${second} and the judges' reasons.`
}

const CONFLICTS = '## Conflicts: where the answers disagree, what you concluded and why.'
const RECONCILING = [
  '## Answer: the combined deliverable, complete enough to use on its own.',
  '## Where they agree: points backed by more than one champion; say how many.',
  CONFLICTS,
  '## Gaps: what is missing, unconfirmed or needs a follow-up; name the reader.',
]
const POLISHING = [
  "## Answer: the champion's answer, polished and complete. Change it only where the attached files or the runner-up clearly show it is wrong, and say so.",
  '## Where they agree: what the champion, the runner-up and the contestant agreement confirm.',
  CONFLICTS,
  '## Gaps: what is missing, unconfirmed or needs a follow-up.',
]

const kindOf = ({ by }: TournamentMatch) => (by === 'judge' ? 'judge' : 'evidence fallback')

function championBlock(run: TournamentRun, bracket: TournamentBracket, budget: number): string {
  const { prompt, contestants, rounds, agreement } = bracket
  const champion = bracket.champion!
  const answerOf = (i: number) => truncate(JSON.stringify(contestants[i].answer, null, 1), budget)
  const { path, runnerUp } = pathOf(bracket)
  const overruled = overruledIn(run, bracket)
  const second = overruled ?? runnerUp
  const matches = rounds.flatMap(({ matches }, r) =>
    matches.map(
      (match) =>
        `- round ${r + 1}: ${tag(match.a)} vs ${tag(match.b)}, won by ${tag(match.winner!)} (${kindOf(match)}): ${match.reason}`,
    ),
  )
  return paragraphs(
    `### ${titleOf(run, bracket)}`,
    `Prompt: ${prompt}`,
    `Champion: contestant ${tag(champion)}; ${validIn(bracket).length} of ${contestants.length} answers were valid; ${agreementText(agreement)}.`,
    overruled !== null &&
      `The person read the finalists and chose this answer over the judges' champion, ${tag(overruled)}. That choice stands.`,
    path.length > 0 && `Its path: ${path.join('; ')}`,
    matches.length
      ? lines('Every match in this bracket:', ...matches)
      : 'It was the only valid answer, so there were no matches.',
    lines("Champion's answer:", answerOf(champion)),
    run.cp.brackets.length === 1 &&
      second !== null &&
      lines(
        `Runner-up (${tag(second)}, ${overruled === null ? 'lost the final' : "the judges' champion"}):`,
        answerOf(second),
      ),
  )
}

/** The champion's way through the rounds, and whom it beat in the last. */
function pathOf({ champion, rounds }: TournamentBracket): { path: string[]; runnerUp: number | null } {
  const wins = rounds.map(({ matches }) => matches.find(({ winner }) => winner === champion))
  const path = rounds.flatMap(({ bye }, r) => {
    const won = wins[r]
    if (won) return `round ${r + 1}: beat ${tag(loserOf(won))} (${kindOf(won)}: ${won.reason})`
    return bye === champion ? `round ${r + 1}: bye` : []
  })
  const final = wins.at(-1)
  return { path, runnerUp: final ? loserOf(final) : null }
}
