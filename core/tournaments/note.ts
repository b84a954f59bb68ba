/** The one note that brings the result into the chat. */
import { countNoun, paragraphs } from '../../common/text.ts'
import { postOnce } from '../studies/notes.ts'
import { agreementText } from './agreement.ts'
import { finalText } from './final.ts'
import { KIND, type LiveTournament, overruledIn, type TournamentRun, type Tournaments } from './run.ts'
import { countsOf } from './state.ts'
import { spendingText, tag } from './wording.ts'

const NO_ANSWER =
  'No answer: every contestant failed, even after the retries and the free fallback models. The report lists why.'

export function postResult(runs: Tournaments, run: LiveTournament): Promise<void> {
  const { final, file } = run.cp
  const title = `Tournament "${run.name}" ${final ? 'finished' : 'failed'}`
  const head = `**${title}.** ${figures(run)}. ${winners(run)}. The full bracket is saved in ${file}.`
  return postOnce(runs, run, {
    text: paragraphs(head, final ? finalText(final) : NO_ANSWER),
    source: KIND,
    meta: { tournamentId: run.id, ...(!final && { failed: true }) },
    otherwise: `${title}; saved to ${file}`,
  })
}

function figures(run: TournamentRun): string {
  const { brackets, valid, total, out, matchesDone, fallbacks } = countsOf(run)
  const answers = `${valid} of ${total} answers valid${out ? ` (${out} out)` : ''}`
  const matches = `${countNoun(matchesDone, 'match')} judged${fallbacks ? ` (${fallbacks} by the evidence fallback)` : ''}`
  return `${countNoun(brackets, 'bracket')} of ${run.contestants} contestants: ${answers}, ${matches}, ${spendingText(run)}`
}

function winners(run: TournamentRun): string {
  const { brackets } = run.cp
  const each = brackets.map((bracket, b) => {
    const reader = brackets.length > 1 && `reader ${b + 1}`
    if (bracket.champion === null) return `${reader || 'the bracket'} has no champion`
    const won = overruledIn(run, bracket) === null ? 'won' : 'won by your vote'
    return `${reader ? `${reader}: ` : ''}${tag(bracket.champion)} ${won} (${agreementText(bracket.agreement)})`
  })
  return each.join('; ').replace(/^./, (first) => first.toUpperCase())
}
