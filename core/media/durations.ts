import type { MediaKind } from '../../common/media/formats.ts'
import type { MediaJob } from '../../common/media/jobs.ts'
import { hasShape, is } from '../../common/shape.ts'
import { type DataFile, dataFile } from '../store/data-file.ts'
import type { Store } from '../store/store.ts'

/** Seconds for a photo, and for one megapixel-second of video, until some have been made. */
const AT_FIRST = { photo: 25, video: 17 }
const KEPT = 25
/** Anything quicker was no real run. */
const SHORTEST_S = 3
const LEAST_WEIGHT = 0.05

type Learned = Record<MediaKind, number[]>
type Work = Pick<MediaJob, 'kind' | 'width' | 'height' | 'seconds'>

/** How long the media PC takes, learned from the jobs that it has finished. */
export class Durations {
  #file: DataFile<Partial<Learned>>
  #learned: Learned

  constructor(store: Store) {
    this.#file = dataFile(store, 'media-durations.json', is.record({}), () => ({}), { indent: 0 })
    const { photo, video } = this.#file.read()
    this.#learned = { photo: numbers(photo), video: numbers(video) }
  }

  /** Whole seconds. */
  expected(work: Work): number {
    const sorted = this.#learned[work.kind].toSorted((a, b) => a - b)
    const median = sorted[Math.floor(sorted.length / 2)] ?? AT_FIRST[work.kind]
    return Math.round(median * weightOf(work))
  }

  learn(work: Work, seconds: number): void {
    if (seconds < SHORTEST_S) return
    this.#learned[work.kind] = [...this.#learned[work.kind], seconds / weightOf(work)].slice(-KEPT)
    try {
      this.#file.write(this.#learned)
    } catch {}
  }
}

const numbers = (list: unknown) => (hasShape(is.list(is.number), list) ? list : [])

/** Photos count alike, videos by their megapixel-seconds. */
const weightOf = ({ kind, width, height, seconds }: Work) =>
  kind === 'photo' ? 1 : Math.max(LEAST_WEIGHT, ((width || 1088) * (height || 1920) * (seconds || 5)) / 1e6)
