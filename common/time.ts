/** Spans of time in milliseconds. */
export const MINUTE = 60_000
export const HOUR = 60 * MINUTE
export const DAY = 24 * HOUR

/** Waits, and fails with "aborted" when the signal fires first. */
export function sleep(ms: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const stop = () => {
      clearTimeout(timer)
      reject(new Error('aborted'))
    }
    const timer = setTimeout(() => {
      signal?.removeEventListener('abort', stop)
      resolve()
    }, ms)
    if (signal?.aborted) stop()
    else signal?.addEventListener('abort', stop, { once: true })
  })
}

/** The `code` of the error that says so. */
export const TIMED_OUT = 'TIMED_OUT'

/** Stops waiting after `ms`; the operation itself goes on. */
export function withTimeout<T>(operation: Promise<T>, ms: number, label = 'operation'): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      const sentence = `${label} timed out after ${Math.round(ms / 1000)} s`
      reject(Object.assign(new Error(sentence), { code: TIMED_OUT }))
    }, ms)
    operation.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}

/** Stops waiting, with "aborted", when the signal fires; the operation itself goes on for whoever shares it. */
export function unlessStopped<T>(operation: Promise<T>, signal?: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    const stop = () => reject(new Error('aborted'))
    if (signal?.aborted) stop()
    else signal?.addEventListener('abort', stop, { once: true })
    operation.then(resolve, reject).finally(() => signal?.removeEventListener('abort', stop))
  })
}
