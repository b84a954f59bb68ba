/** A failure that names the HTTP status it is answered with. Its message is a sentence for the person. */
export class StatusError extends Error {
  status: number

  constructor(status: number, message: string) {
    super(message)
    this.status = status
  }
}

export const notFound = () => new StatusError(404, 'Not found')

/** The answer of a look-up, or "Not found" when there was none. */
export function found<T>(answer: T | null | undefined | false): T {
  if (!answer) throw notFound()
  return answer
}

/** The system's codes for a disk without room, and for a person who has used up their share of it. */
const DISK_FULL = ['ENOSPC', 'EDQUOT']

export function errorText(error: unknown): string {
  if (!error) return 'Unknown error'
  if (typeof error === 'string') return error
  const { message, code, cause } = error as { message?: string; code?: string; cause?: unknown }
  // `fetch` hides its reason in the cause; a host with several addresses fails with a code alone.
  if (message === 'fetch failed' && cause) return errorText(cause)
  if (code && DISK_FULL.includes(code)) return 'The disk is full. Make room on it, then try again.'
  if (code === 'EROFS') return 'Nothing can be saved there: the disk or folder can only be read.'
  return message || code || String(error)
}
