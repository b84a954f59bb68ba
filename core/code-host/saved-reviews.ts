import type { App } from '../../common/app.ts'
import type { PrReview, PullRequestRef } from '../../common/code-host.ts'
import { maySee, type Viewer } from '../../common/owners.ts'
import { type DataFile, listFile } from '../store/data-file.ts'
import { TEXT } from '../store/forms.ts'

const MAX_REVIEWS = 200

const REVIEW = {
  id: TEXT,
  repo: TEXT,
  title: '',
  summary: '',
  findings: [{ file: '', line: 0, severity: 'low', title: '', message: '', suggestion: '' }],
  skipped: [{}],
  gaps: [''],
}

/** The code host's names know no letter case. */
export const belongsTo = (review: PrReview, { owner, repo, number }: PullRequestRef): boolean =>
  !review.local && review.number === number && review.repo.toLowerCase() === `${owner}/${repo}`.toLowerCase()

/** The newest reviews, kept so that they can be read and posted later. */
export class SavedReviews {
  app: App
  file: DataFile<PrReview[]>
  /**
   * What private chats have asked for, by chat: such reviews stay off the disk, and end with the chat. By its own id,
   * what a full disk has refused.
   */
  #unwritten = new Map<string, PrReview[]>()

  constructor(app: App) {
    this.app = app
    this.file = listFile<PrReview>(app.store, 'github-reviews.json', REVIEW)
    app.store.watchChats({
      deleted: (chatId) => this.#unwritten.delete(chatId),
      saved: ({ id }) => {
        for (const review of this.#unwritten.get(id) ?? []) this.#write(review)
        this.#unwritten.delete(id)
      },
    })
  }

  get(id: string, viewer: Viewer): PrReview | undefined {
    const all = [...this.#unwritten.values(), this.file.read()].flat()
    return all.find((review) => review.id === id && maySee(review, viewer))
  }

  /** What a private chat has asked for shows in that chat alone. */
  newestOf(ref: PullRequestRef, viewer: Viewer): PrReview | undefined {
    return this.file.read().find((review) => belongsTo(review, ref) && maySee(review, viewer))
  }

  save(review: PrReview, chatId?: string | null): void {
    const { store } = this.app
    if (!chatId || !store.leavesNoTrace(chatId)) this.#write(review)
    else if (store.privateChats.has(chatId)) {
      this.#unwritten.set(chatId, [...(this.#unwritten.get(chatId) ?? []), review])
    }
  }

  #write(review: PrReview): void {
    try {
      const all = this.file.read()
      const at = all.findIndex(({ id }) => id === review.id)
      this.file.write((at < 0 ? [review, ...all] : all.with(at, review)).slice(0, MAX_REVIEWS))
    } catch (error) {
      // Models took minutes for it: until the program ends, it can still be posted.
      console.error('A review could not be saved.', error)
      this.#unwritten.set(review.id, [review])
    }
  }
}
