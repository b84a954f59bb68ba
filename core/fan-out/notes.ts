/** What a fan-out says in its chat. */
import type { App } from '../../common/app.ts'
import { sum } from '../../common/numbers.ts'
import { failureNote, postOnce } from '../studies/notes.ts'
import { totalsOf } from './output.ts'
import { type FanOutRun, type FanOuts, KIND, type LiveFanOut } from './run.ts'

/** Waits for an answer that is running in the chat. A run that is stopped meanwhile says nothing more. */
export const postNote = (app: App, { id, chatId, signal, ladder }: LiveFanOut, text: string) =>
  app.chats.postNote(chatId, text, { source: KIND, model: ladder[0].ref, meta: { fanOutId: id }, signal })

/** Once, also across restarts. */
export const postLastNote = (runs: FanOuts, run: LiveFanOut, text: string) =>
  postOnce(runs, run, { text, source: KIND, meta: { fanOutId: run.id } })

/** With a plan to deploy, the report was posted already. */
export const postFailure = failureNote<FanOutRun>('Fan out', KIND, 'fanOutId', ({ cp }) =>
  cp.plan ? undefined : cp.report,
)

export function finishedHead(run: FanOutRun): string {
  const { branches, engineers, researchers, items, best } = totalsOf(run)
  const lost = sum(Object.values(run.unfinished))
  const { branches: all, items: found, dir } = run.cp
  const empty = all!.filter((_, b) => !found![b].length).map(({ name }) => name)
  return [
    `**Fan out "${run.name}" finished.**`,
    `${branches} branches, ${engineers} prompt engineers, ${researchers} researchers, ${items} items found, ${best} picked by the council.`,
    lost ? `${lost} agents never finished, even on the free fallback models.` : 'Every agent finished.',
    empty.length > 0 && `Nothing was found for: ${empty.join('; ')}.`,
    `Saved in ${dir} (results.json, report.md).`,
  ]
    .filter(Boolean)
    .join(' ')
}
