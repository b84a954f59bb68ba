import { Check, X } from 'lucide-react'
import { explainMediaFailure } from '../../../common/media/failure.ts'
import { isUnderWay, type MediaJobView, progressOf } from '../../../common/media/jobs.ts'
import { post } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { RecoveryCardView } from '../activity/RecoveryCard.tsx'
import { useNow } from '../widgets/hooks.ts'
import { Meter, Spinner } from '../widgets/marks.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import { othersLine, stateLine } from './queue-words.ts'
import './media.css'

/** The photos and videos on the media PC, above the agents. */
export function MediaQueue() {
  const { at, jobs, queue } = useAppStore((state) => state.mediaJobs)
  const isActive = jobs.some(isUnderWay)
  const now = useNow(isActive)
  const since = isActive && at ? Math.max(0, now - at) / 1000 : 0
  const pc = queue?.pc || jobs.find((job) => job.pc)?.pc || 'the media PC'
  const others = isActive && othersLine(queue, since)
  return (
    <section className="stack" aria-label="Photos and videos">
      <h3>Photos and videos</h3>
      {jobs.map((job) => (
        <JobCard key={job.id} job={job} pc={job.pc ?? pc} since={since} />
      ))}
      {others && (
        <p className="note" role="note" aria-label={`Also in line on ${pc}`}>
          Also on {pc}: {others}.
        </p>
      )}
    </section>
  )
}

const ENDS = { done: { tone: 'ok', Mark: Check }, failed: { tone: 'bad', Mark: X } } as const
const UNDER_WAY = { tone: 'accent', Mark: Spinner } as const

function JobCard({ job, pc, since }: { job: MediaJobView; pc: string; since: number }) {
  const { status, kind, source, chatId, chatTitle, error } = job
  const { tone, Mark } = status === 'done' || status === 'failed' ? ENDS[status] : UNDER_WAY
  const noun = kind === 'video' ? 'Video' : 'Photo'
  const label = job.label || '(no words)'
  const recovery = status === 'failed' && explainMediaFailure(error ?? '')
  const progress = status === 'running' ? progressOf(job.elapsedS + since, job.expectedS) : job.progress
  return (
    <article className="card stack media-job" data-tone={isUnderWay(job) ? tone : undefined}>
      <header data-tone={tone}>
        <Mark />
        <button
          type="button"
          aria-label={`Open the chat for this ${kind}: ${label}`}
          disabled={!chatId}
          onClick={() => toastFailure(useAppStore.getState().openChat(chatId))}
        >
          <strong className="truncate">
            {noun}: <bdi>{label}</bdi>
          </strong>
          <span className="note truncate">
            {source === 'Direct' ? 'Direct to media' : 'Asked in chat'}
            {chatTitle && ` · ${chatTitle}`}
          </span>
        </button>
      </header>
      <p className="note">{stateLine(job, pc, since)}</p>
      {recovery && (
        <RecoveryCardView
          compact
          chatId={chatId}
          errorText={error}
          recovery={recovery}
          onRetry={retryOf(job)}
        />
      )}
      <Meter
        value={status === 'failed' ? 1 : progress}
        label={`${noun} ${Math.round(progress * 100)}% done`}
        tone={tone}
      />
    </article>
  )
}

const RETRIES: Partial<Record<MediaJobView['source'], string>> = { Direct: 'direct', Edit: 'edit' }

/** Only a job that fills a reply has kept what a retry needs. */
function retryOf({ source, chatId, messageId }: MediaJobView) {
  const way = RETRIES[source]
  if (!way || !messageId) return null
  return () => post(`/api/media/${way}/retry`, { chatId, messageId })
}
