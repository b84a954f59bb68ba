const HIDDEN = '[redacted]'
const PATH = '<path>'

/** Names under which records and settings keep secrets. */
const SECRET_NAME = String.raw`\b(?:api[_-]?key|access[_-]?token|secret|password)\b`
const secretKey = new RegExp(SECRET_NAME, 'i')

/** A quoted value reaches to its closing mark on the same line, which is escaped like the opening one. */
const NAMED_VALUE = String.raw`(?<name>${SECRET_NAME}\\*["']?\s*[:=]\s*)(?:(?<mark>\\*["'])(?:(?!\k<mark>)(?:\\.|[^\\\n]))*\k<mark>|[^\s,;]+)`

/** In `input("Password: ")` the mark behind the name closes a text that began before it: no value follows. */
const ASKS_FOR_IT = String.raw`(?<=(?:^|[\s([{=,:+])[fr]?\\*(?<open>["'])[^"'\n]{0,200})${SECRET_NAME}\s*[:=] *\\*\k<open>(?:[\s),;+\]}]|\.?$|\.\s)`

/** In JSON, and in JSON within JSON, every backslash of a path stands there twice or more. */
const SEGMENT = String.raw`[^\s\\/:*?"<>|]+`

/** Each goes over the whole text, in this order. */
const RULES: [found: RegExp, replacement: string][] = [
  // Keys of the model router and of providers that speak like it.
  [/\bsk-or-[\w-]{10,}\b/g, HIDDEN],
  [/\bsk-[\w-]{16,}\b/g, HIDDEN],
  // GitHub, AWS, Slack.
  [/\bghp_\w{20,}\b/g, HIDDEN],
  [/\bgithub_pat_\w{20,}\b/g, HIDDEN],
  [/\bAKIA[0-9A-Z]{16}\b/g, HIDDEN],
  [/\bxox[abprs]-[0-9A-Za-z-]{10,}\b/g, HIDDEN],
  [/\bBearer\s+[\w.-]{10,}/gi, `Bearer ${HIDDEN}`],
  [new RegExp(`(?=${SECRET_NAME})(?!${ASKS_FOR_IT})${NAMED_VALUE}`, 'gi'), `$<name>${HIDDEN}`],
  [new RegExp(String.raw`[a-z]:\\+(?:${SEGMENT}\\+)*(?:${SEGMENT})?`, 'gi'), PATH],
  [new RegExp(String.raw`\b[a-z]:/(?:${SEGMENT}/)*(?:${SEGMENT})?`, 'gi'), PATH],
  // A home folder by itself stays. A quotation mark ends the path: behind it the record goes on.
  [/\/(?:home|Users)\/[^\s/"]+\/[^\s/"]+(?:\/[^\s/"]+)*\/?/g, PATH],
]

/** A text without its secrets and without the places of files on this PC. */
export function redactText(text: string, redact?: boolean): string
export function redactText(text: unknown, redact?: boolean): unknown
export function redactText(text: unknown, redact = true): unknown {
  if (!redact || text == null) return text
  return RULES.reduce((rest, [found, replacement]) => rest.replace(found, replacement), String(text))
}

/** The same for a record, at any depth. */
export function redactRecord(value: unknown, redact = true): unknown {
  if (!redact) return value
  if (typeof value === 'string') return redactText(value)
  if (Array.isArray(value)) return value.map((item) => redactRecord(item))
  if (typeof value !== 'object' || !value) return value
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => [key, secretKey.test(key) ? HIDDEN : redactRecord(item)]),
  )
}
