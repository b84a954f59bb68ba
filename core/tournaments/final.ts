import { paragraphs } from '../../common/text.ts'
import { isWritten } from '../models/excuse.ts'
import { markdownOf } from '../models/read-reply.ts'
import { renderAnswer } from './answers.ts'
import { type Contest, callModel, type Reply } from './calls.ts'
import { championsOf, finalPrompt, titleOf } from './final-prompt.ts'
import { type FinalAnswer, RECONCILE_TEMP, type TournamentFinal, type TournamentRun } from './run.ts'

const CALL_FAILED = 'The final reconcile call failed, so the champions are shown as they are.'

/** The tournament's answer; none when no bracket has a champion. */
export async function finalAnswer(contest: Contest): Promise<TournamentFinal | null> {
  const { run } = contest
  const { vote, brackets } = run.cp
  if (!championsOf(run).length) return null
  const answer = run.reconcile ? await reconcile(contest) : asTheyAre(run)
  const humanWinner = vote?.humanWinner ?? null
  const agreed = humanWinner === null || humanWinner === vote?.judgeKey
  return { ...answer, judgeWinner: vote?.judgeWinner ?? brackets[0].champion, humanWinner, agreed }
}

async function reconcile(contest: Contest): Promise<FinalAnswer> {
  const { run } = contest
  const by = run.cp.brackets.length > 1 ? 'reconcile' : 'polish'
  const request = { user: finalPrompt(run), withFiles: true, temperature: RECONCILE_TEMP }
  const isUsable = ({ content, shortfall }: Reply) => !shortfall && isWritten(content)
  const reply = await callModel(contest, request, isUsable)
  if ('failure' in reply) return { ...asTheyAre(run), note: CALL_FAILED }
  return { text: markdownOf(reply.content.trim()), by, model: reply.model, ms: reply.ms }
}

function asTheyAre(run: TournamentRun): FinalAnswer {
  const parts = championsOf(run).flatMap((bracket) => [
    run.cp.brackets.length > 1 && `## ${titleOf(run, bracket)}`,
    renderAnswer(bracket.contestants[bracket.champion!].answer),
  ])
  return { text: paragraphs(...parts), by: 'champions' }
}

export const finalText = ({ note, text }: FinalAnswer): string => paragraphs(note && `_${note}_`, text)
