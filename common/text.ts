const HEAD_SHARE = 0.7

/**
 * Keeps the first 70 % and the last 30 % of `max` characters, with a note of what is missing between them;
 * `missing` counts what a long text lacks there already.
 */
export function truncate(value: unknown, max: number, missing = 0): string {
  const text = String(value ?? '')
  if (text.length <= max) return text
  const head = Math.floor(HEAD_SHARE * max)
  const tail = max - head
  const cut = text.length - max + missing
  return `${text.slice(0, head)}\n\n…[${cut} characters cut]…\n\n${tail ? text.slice(-tail) : ''}`
}

/** Reads JSON from a text that may wrap one record in words or code fences. */
export function safeJson<T = any>(value: unknown, fallback: T = {} as T): T {
  if (!value) return fallback
  if (typeof value === 'object') return value as T
  const text = String(value)
  const record = text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1)
  for (const candidate of [text, record]) {
    try {
      return JSON.parse(candidate)
    } catch {}
  }
  return fallback
}

export function errorText(error: unknown): string {
  if (!error) return 'Unknown error'
  if (typeof error === 'string') return error
  const { message, code, cause } = error as { message?: string; code?: string; cause?: unknown }
  // `fetch` hides its reason in the cause; a host with several addresses fails with a code alone.
  if (message === 'fetch failed' && cause) return errorText(cause)
  return message || code || String(error)
}
