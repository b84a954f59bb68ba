import { clamp } from './numbers.ts'
import { isRecord } from './records.ts'
import { judge } from './recovery-rules.ts'
import { HIDDEN, hideSecretValues } from './secrets.ts'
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
  /** What went wrong in the failure's own words, with secrets hidden. */
  said: string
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

/**
 * What is known of a failure. Anything may be missing and any field may hold anything: failures come from
 * everywhere. `context` is a second place for the same facts.
 */
export interface Failure {
  message?: unknown
  error?: unknown
  text?: unknown
  result?: unknown
  status?: unknown
  code?: unknown
  /** A tool's name, or a record that has it as `name`. */
  tool?: unknown
  risk?: unknown
  provider?: unknown
  attempt?: unknown
  attempts?: unknown
  retryAfterMs?: unknown
  retryAfter?: unknown
  idempotencyKey?: unknown
  partId?: unknown
  msgId?: unknown
  agentId?: unknown
  /** The model had begun to answer. */
  hasBegun?: unknown
  /** Whether the person's work survived, where that is known. */
  workSaved?: unknown
  context?: unknown
}

const ATTEMPTS = 5
const SEED_TEXT = 80
const PLAIN_TEXT = 300

/** The risks of well-known tools, for failures that do not name theirs. */
const TOOL_RISK: Record<string, RiskName> = {
  write_file: 'write',
  edit_file: 'write',
  open_target: 'write',
  run_powershell: 'exec',
  pc_input: 'exec',
  cloudflare_api: 'remote',
  github_api: 'remote',
  signup_submit: 'submit',
  signup_needs_you: 'handoff',
  publish_post: 'publish',
  browser_click: 'browser',
  browser_type: 'browser',
  browser_fill_secret: 'secret',
}

const SAVED = 'Your work: saved — prompts, files and completed steps are kept.'
const NOT_SAVED = 'Your work: not saved — the failed step did not finish. Earlier completed steps are kept.'
const UNKNOWN =
  'Your work: not saved for this step — check the step details before retrying, it may have partly run.'

/** Explains a failure: what happened, whether the person's work survived, and what a retry would do. */
export function explainError(failure: string | Failure | null = {}): RecoveryCard {
  const given: Failure = isRecord(failure) ? failure : { message: failure }
  const context: Failure = isRecord(given.context) ? given.context : {}
  const either = (name: keyof Failure) => given[name] ?? context[name]

  const text = asText(given.message ?? given.error ?? given.text ?? given.result) || 'Something failed.'
  const status = Number(given.status ?? given.code) || 0
  const tool = toolName(given.tool) || toolName(context.tool)
  const provider = asText(either('provider'))
  const risk = asText(given.risk) || asText(context.risk) || riskOf(tool)
  const attempt = Math.max(1, Number(either('attempt')) || 1)
  const retryAfterMs =
    Number(given.retryAfterMs ?? given.retryAfter ?? context.retryAfterMs) || retryDelayMs(attempt - 1)
  const place = context.partId || given.partId || context.msgId || context.agentId
  const source = `${provider && `[${provider}] `}${status ? `status ${status} ` : ''}${tool && `tool ${tool} `}`

  const said = redactText(text).slice(0, PLAIN_TEXT)
  const verdict = judge(
    {
      text: text.toLowerCase(),
      status,
      // Whoever says when to come back takes the request then.
      transient: isTransientStatus(status) || Number(given.retryAfter) > 0,
      risk,
      provider,
      hasBegun: !!given.hasBegun,
    },
    said,
  )
  return {
    ...verdict,
    said,
    redacted: redactText((source + text).trim()),
    ...workSafeFrom(either('workSaved'), verdict.kind),
    attempt,
    attempts: Math.max(attempt, Number(either('attempts')) || ATTEMPTS),
    retryAfterMs,
    countdownMs: verdict.kind === 'transient' ? retryAfterMs : 0,
    idempotencyKey: makeIdempotencyKey(
      either('idempotencyKey') || `${tool}:${asText(place)}:${text.slice(0, SEED_TEXT)}`,
    ),
    status: status || null,
    provider: provider || null,
    tool: tool || null,
    risk: risk as RiskName,
  }
}

/** The card of a tool step: the stored one, a new one when it failed or was denied, else null. */
export function explainForPart(part: unknown): RecoveryCard | null {
  if (!isRecord(part)) return null
  const stored = (isRecord(part.meta) && part.meta.recovery) || part.recovery
  if (stored) return stored as RecoveryCard
  const { status, error } = part
  const message = part.result || error || ''
  const failed = status === 'error' || status === 'denied'
  if (!failed && (!message || (status === 'done' && !error))) return null
  return explainError({ message, tool: part.name, partId: part.id })
}

function workSafeFrom(
  workSaved: unknown,
  kind: RecoveryCard['kind'],
): Pick<RecoveryCard, 'workSafe' | 'workSafeText'> {
  if (workSaved === false) return { workSafe: 'not-saved', workSafeText: NOT_SAVED }
  if (workSaved !== true && kind === 'unsafe-to-retry') return { workSafe: 'unknown', workSafeText: UNKNOWN }
  return { workSafe: 'saved', workSafeText: SAVED }
}

function asText(value: unknown): string {
  if (value == null) return ''
  if (typeof value !== 'object') return String(value)
  return 'message' in value ? asText(value.message) : JSON.stringify(value)
}

const toolName = (tool: unknown) => asText(isRecord(tool) ? tool.name : tool)
const riskOf = (tool: string) => (Object.hasOwn(TOOL_RISK, tool) ? TOOL_RISK[tool] : 'read')

/** Models and files have names as long as keys, but of words. */
const LONG_WORD = /\b[\w-]{40,}\b/g
const UNBROKEN = /[a-z\d]{32}/i
/** Where a letter meets a digit, or a small one a capital: in a key at every other place. */
const CHANGE = /(?=[a-z][A-Z\d]|[A-Z]\d|\d[a-zA-Z])/g
const looksRandom = (word: string) =>
  UNBROKEN.test(word) || (word.match(CHANGE)?.length ?? 0) > word.length / 4

/**
 * What stands behind the name of a secret. Prose and code are read more closely elsewhere: of a failure, a word too many
 * may be hidden, but no password shown.
 */
const NAMED =
  /((?:passw(?:or)?d|pwd|secret|token|api[ _-]?key|authorization)\s*[:=]\s*(?:(?:basic|bearer|digest|token) +)?)(?:"[^"\n]*"|'[^'\n]*'|[^\s,;]+)/gi

/** Hides whatever looks like a password, key or token, and in the end every long random word. */
export const redactText = (value: unknown): string =>
  hideSecretValues(asText(value))
    .replace(NAMED, (_, name) => name + HIDDEN)
    .replace(LONG_WORD, (word) => (looksRandom(word) ? HIDDEN : word))

/** What a form field may show of the value that was filled in. */
export const maskFieldValue = <T>(key: string, value: T) =>
  /pass|pwd|secret|token|api[_-]?key/i.test(key) ? '(from vault)' : value

/** Statuses after which the same request may well succeed a little later. */
const RETRY_STATUS = new Set([408, 409, 425, 429, 500, 502, 503, 504, 520, 521, 522, 523, 524, 529])
const MAX_GIVEN_DELAY = 120_000
const FIRST_DELAY = 2000
const MAX_DELAY = 90_000
const MAX_DOUBLINGS = 6

export const isTransientStatus = (status: unknown) => RETRY_STATUS.has(Number(status))

/** How long to wait after `attempt` failed retries; a service's own wish wins. */
export function retryDelayMs(attempt?: unknown, retryAfterMs?: unknown): number {
  const given = Number(retryAfterMs)
  if (given > 0 && given < Infinity) return Math.min(given, MAX_GIVEN_DELAY)
  const doublings = clamp(Number(attempt) || 0, 0, MAX_DOUBLINGS)
  return Math.min(FIRST_DELAY * 2 ** doublings, MAX_DELAY)
}

const FNV_OFFSET = 0x811c9dc5
const FNV_PRIME = 0x01000193

/** The same seed always gives the same key; without a seed every key is new. */
export function makeIdempotencyKey(seed?: unknown): string {
  const text = seed == null ? String(Math.random()) : asText(seed)
  let hash = FNV_OFFSET
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), FNV_PRIME)
  return `idem-${(hash >>> 0).toString(36)}-${text.length.toString(36)}`
}

const CLAIM_MS = 10 * 60_000

/** Whether a retry with this key may run now: false for a repeat within ten minutes. */
export function claimIdempotencyKey(key: string | null | undefined, seen: Map<string, number>): boolean {
  const now = Date.now()
  for (const [old, at] of seen) if (now - at > CLAIM_MS) seen.delete(old)
  if (!key) return true
  if (seen.has(key)) return false
  seen.set(key, now)
  return true
}
