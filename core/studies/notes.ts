/** The one note that a study leaves in its chat. */
import { paragraphs } from '../../common/text.ts'
import { assertNotStopped, errorLine, type Live, type Run, type StudyRun } from './run.ts'
import type { StudyRuns } from './study-runs.ts'

interface StudyNote {
  text: string
  /** Which feature posts it: "bid-pack". */
  source: string
  /** What belongs to the note, such as `{ bidId }`. */
  meta: Record<string, unknown>
  /** Said in a toast where there is no chat to post into. */
  otherwise?: string
}

/** Posts once, wherever a kill comes. Waits for an answer in the chat, and fails when stopped meanwhile. */
export async function postOnce<R extends StudyRun>(
  runs: StudyRuns<R>,
  run: Live<R>,
  { otherwise, ...note }: StudyNote,
): Promise<void> {
  const { app } = runs
  const { cp, owner } = run
  if (cp.posted) return
  const isPosted = await postAs(`m_${run.id}${cp.continued ? `_${cp.continued}` : ''}`, runs, run, note)
  assertNotStopped(run)
  // Nothing may name a chat that was deleted meanwhile as the place of the result.
  if (!isPosted) run.chatId = null
  const kind = run.status === 'failed' ? 'bad' : 'good'
  if (!isPosted && otherwise) app.events.emit('toast', { kind, text: otherwise, ...(owner && { owner }) })
  cp.posted = true
  runs.save(run)
}

/** By its id a note is known again which reached the chat just before a kill. Gives whether the chat has it. */
export async function postAs<R extends Run>(
  id: string,
  { app }: StudyRuns<R>,
  { chatId, ladder, signal }: Live<R>,
  { text, source, meta }: StudyNote,
): Promise<boolean> {
  if (chatId && app.store.getChat(chatId)?.messages.some((message) => message.id === id)) return true
  const options = { source, model: ladder[0]?.ref, meta: { ...meta, id }, signal }
  return !!(await app.chats.postNote(chatId, text, options))
}

/**
 * A kind's `failed`: `failed: failureNote('Bid pack', 'bid-pack', 'bidId', ({ cp }) => cp.proposal)`. The text that
 * was already `written` comes along: on a full disk, hours of work have no other place to go.
 */
export const failureNote =
  <R extends StudyRun>(
    title: string,
    source: string,
    idField: string,
    written?: (run: R) => string | undefined,
  ) =>
  (runs: StudyRuns<R>, run: Live<R>) => {
    const who = `${title} "${run.name}"`
    const text = written?.(run)
    return postOnce(runs, run, {
      text: paragraphs(
        `${who} stopped with an error: ${run.error}`,
        text && '**What it had written:**',
        text,
      ),
      source,
      meta: { [idField]: run.id, failed: true },
      otherwise: `${who} ${errorLine(run)}`,
    })
  }
