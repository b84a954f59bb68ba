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
