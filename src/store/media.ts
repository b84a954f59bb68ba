import { isUnderWay, type MediaQueueSnapshot } from '../../common/media/jobs.ts'
import { api } from '../api/client.ts'
import { announceText } from './announcer.ts'
import { refresher } from './joined.ts'
import { isLimitedWebUser } from './start.ts'
import { atStart, onEvents, type Slice } from './state.ts'

interface MediaSlice {
  /** What the media PC makes, has waiting and has just finished. */
  mediaJobs: MediaQueueSnapshot
  refreshMediaJobs(): Promise<void>
}

const announced = new Set<string>()

atStart({ load: (state) => state.refreshMediaJobs() })
onEvents({
  'media.jobs'(mediaJobs, set) {
    set({ mediaJobs })
    for (const job of mediaJobs.jobs) {
      if (isUnderWay(job) || announced.has(job.id)) continue
      announced.add(job.id)
      announceText(
        `${job.kind === 'video' ? 'Video' : 'Photo'} ${job.status === 'done' ? 'ready' : 'failed'}`,
      )
    }
  },
})

export const media: Slice<MediaSlice> = (set, get) => ({
  mediaJobs: { jobs: [], queue: null },

  refreshMediaJobs: refresher(async () => {
    if (isLimitedWebUser(get().web)) return
    const fresh = await api<MediaQueueSnapshot>('/api/media/queue')
    // What was finished before this window looked is no news.
    for (const job of fresh.jobs) if (!isUnderWay(job)) announced.add(job.id)
    set(({ mediaJobs }) => ({ mediaJobs: (mediaJobs.at ?? 0) > (fresh.at ?? 0) ? mediaJobs : fresh }))
  }),
})
