/** The forms that the prompts, the report, the note and the status of a tournament share. */
import type { TournamentRun } from './run.ts'

/** A contestant, as people and models read it. */
export const tag = (i: number): string => `#${i + 1}`

export const durationText = (ms: number): string =>
  ms < 60_000 ? `${Math.max(1, Math.round(ms / 1000))} s` : `${Math.round(ms / 60_000)} min`

export function tokensText(count: number): string {
  if (count >= 1e6) return `${(count / 1e6).toFixed(1)}M`
  return count >= 1000 ? `${Math.round(count / 1000)}k` : String(count)
}

/** What the run has used so far. */
export function spending({ startedAt, endedAt, cp: { usage } }: TournamentRun) {
  return {
    duration: durationText((endedAt ?? Date.now()) - startedAt),
    tokens: `${tokensText(usage.prompt + usage.completion)} tokens`,
    cost: usage.cost > 0 ? `$${usage.cost.toFixed(4)}` : '$0',
  }
}

export function spendingText(run: TournamentRun): string {
  const { duration, tokens, cost } = spending(run)
  return `${duration}, ${tokens}, ${cost}`
}
