import type { Usage } from '../../common/models/models.ts'
import type { RecoveryCard } from '../../common/recovery.ts'

interface Details {
  retryable?: boolean
  retryAfter?: number
  usage?: Usage
}

/** A model call that failed, with a sentence for the person. */
export class ModelError extends Error {
  /** Another attempt may help. */
  retryable: boolean
  /** Milliseconds that the provider asked to wait. */
  retryAfter: number | undefined
  /** What the attempt used up before it failed. */
  usage: Usage | undefined
  recovery?: RecoveryCard

  constructor(message: string, { retryable = false, retryAfter, usage }: Details = {}) {
    super(message)
    this.retryable = retryable
    this.retryAfter = retryAfter
    this.usage = usage
  }
}
