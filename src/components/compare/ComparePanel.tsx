import { useEffect } from 'react'
import type { Chat } from '../../../common/chats/chats.ts'
import { type CompareColumn, type CompareRun, hidesNames } from '../../../common/compare.ts'
import { post } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { useComposer } from '../composer/state.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Spinner } from '../widgets/marks.tsx'
import { useWork } from '../widgets/work.ts'
import { Column } from './Column.tsx'
import './compare.css'

/** The answers of the chat's last compare, under the message box, and the vote on them. */
export function ComparePanel() {
  const { options, setOptions, isPrivate, box } = useComposer()
  const run = useCompare(options.compareId ?? '')
  const work = useWork()
  const isBusy = !!work.busy
  if (!run) {
    return (
      <p className="compare actions text-muted" role="status">
        <Spinner /> Loading comparison…
      </p>
    )
  }

  function close(): void {
    setOptions({ compareId: undefined })
    box.current?.focus()
  }

  const { openChat } = useAppStore.getState()
  const winner = run.models[run.winnerIndex ?? -1]
  const canVote = run.models.every(({ status }) => status !== 'running')
  return (
    <section className="compare" aria-label="Compared answers">
      <header>
        <h3>Compare answers</h3>
        {/* Neither the message box nor the chat shows the prompt any more. */}
        <small className="flex-1 truncate" dir="auto" title={run.prompt}>
          {run.prompt}
        </small>
        <small role="status">
          {standing(run, winner)}
          {canVote && !run.voted && <span className="sr-only"> All answers are here.</span>}
        </small>
        <ActionButton size="sm" variant="ghost" aria-label="Close compare" onClick={close}>
          Close
        </ActionButton>
      </header>
      <div className="compare-columns">
        {run.models.map((column) => (
          <Column
            key={`${run.id} ${column.index}`}
            {...{ run, column, canVote, isBusy }}
            onVote={(winnerIndex) => work.run('vote', () => vote(run, winnerIndex))}
          />
        ))}
      </div>
      {winner && (
        <footer className="actions">
          <ActionButton
            size="sm"
            variant="primary"
            disabled={isBusy}
            onClick={() => work.run('use', () => postWinner(run), 'Winner posted to the chat')}
          >
            Use winner in chat
          </ActionButton>
          <ActionButton
            size="sm"
            aria-label="Ask a follow-up on the winner"
            disabled={isBusy}
            onClick={() => work.run('follow-up', () => openChat(followUp(run, winner, isPrivate)))}
          >
            Ask a follow-up
          </ActionButton>
        </footer>
      )}
      {run.voted && !winner && (
        <small>Tie recorded. Pick a single winner to use one answer in the chat.</small>
      )}
    </section>
  )
}

/** A compare, which is read again after every break of the event stream: that may have been a restart. */
function useCompare(id: string): CompareRun | undefined {
  const isConnected = useAppStore((state) => state.connection === 'open')
  useEffect(() => {
    if (id && isConnected) void useAppStore.getState().refreshCompare(id)
  }, [id, isConnected])
  return useAppStore((state) => state.compares[id])
}

function standing(run: CompareRun, winner?: CompareColumn): string {
  if (hidesNames(run)) return 'Blind: names hidden until you vote'
  if (!run.voted) return ''
  return winner ? `Winner: ${winner.label}` : 'Tie recorded'
}

async function vote({ id }: CompareRun, winnerIndex: number | null): Promise<void> {
  const { voteInCompare, toast } = useAppStore.getState()
  await voteInCompare(id, winnerIndex)
  toast(winnerIndex === null ? 'Vote recorded: tie' : 'Vote recorded', 'ok')
}

/** The panel stands in the run's own chat, so that one is open already. */
async function postWinner({ id }: CompareRun): Promise<void> {
  const { messageId } = await post(`/api/compare/${id}/use`)
  if (!messageId) throw new Error('Chat not found')
}

/** What was asked in private goes on in private. */
async function followUp({ prompt }: CompareRun, winner: CompareColumn, isPrivate: boolean): Promise<string> {
  const body = { model: winner.model, ...(isPrivate && { private: true }) }
  const { id } = await post<Chat>('/api/chats', body)
  const text = `Original prompt:\n${prompt}\n\nWinning answer:\n${winner.text}\n\nContinue from here.`
  await post(`/api/chats/${id}/send`, { text })
  return id
}
