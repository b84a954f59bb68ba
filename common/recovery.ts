import type { RiskName } from './tools.ts'

/** Explains a failure in plain words, with the one thing to do next. */
export interface RecoveryCard {
  kind: 'needs-you' | 'permanent' | 'unsafe-to-retry' | 'transient'
  headline: string
  plain: string
  /** A retry may run without asking first. */
  safeToRetry: boolean
  retryAction: { type: 'resume' | 'retry-tool' | 'retry-media' | 'retry'; label: string }
  deepLink: {
    label: string
    action: 'open-browser' | 'open-weblink' | 'open-vault' | 'open-media' | 'open-accounts'
  } | null
  /** One diagnostic line with secrets hidden. */
  redacted: string
  workSafe: 'saved' | 'not-saved' | 'unknown'
  workSafeText: string
  retryText: string
  attempt: number
  attempts: number
  retryAfterMs: number
  countdownMs: number
  idempotencyKey: string
  status: number | null
  provider: string | null
  tool: string | null
  risk: RiskName
}
