/** What a fan-out says in its chat. */
import type { App } from '../../common/app.ts'
import { assertNotStopped } from '../studies/run.ts'
import { totalsOf } from './output.ts'
import type { FanOutRun, FanOuts, LiveFanOut } from './run.ts'

/** Waits for an answer that is running in the chat. A run that is stopped meanwhile says nothing more. */
export const postNote = (app: App, { id, chatId, signal, ladder, status }: LiveFanOut, text: string) =>
  app.chats.postNote(chatId, text, {
    source: 'fan-out',
    model: ladder[0].ref,
    meta: { fanOutId: id, ...(status === 'failed' && { failed: true }) },
    signal,
  })

/** Once, also across restarts. */
export async function postLastNote(runs: FanOuts, run: LiveFanOut, text: string): Promise<void> {
  if (run.cp.posted) return
  await postNote(runs.app, run, text)
  assertNotStopped(run)
  run.cp.posted = true
  runs.save(run)
}

export function finishedHead(run: FanOutRun): string {
  const { branches, engineers, researchers, items, best } = totalsOf(run)
  const lost = Object.values(run.unfinished).reduce((sum, count) => sum + count, 0)
  return [
    `**Fan out "${run.name}" finished.**`,
    `${branches} branches, ${engineers} prompt engineers, ${researchers} researchers, ${items} items found, ${best} picked by the council.`,
    lost ? `${lost} agents never finished, even on the free fallback models.` : 'Every agent finished.',
    `Saved in ${run.cp.dir} (results.json, report.md).`,
  ].join(' ')
}
