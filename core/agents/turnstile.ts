/** How many may pass in one turn of the event loop. A step of an agent takes about half a millisecond. */
const PER_TURN = 8

/**
 * Lets a crowd through a few at a time, in the order in which they came. Thousands of agents are ready at
 * the same moment, and between them the person must still be served.
 */
export class Turnstile {
  #waiting: (() => void)[] = []

  pass(): Promise<void> {
    return new Promise((resolve) => {
      if (this.#waiting.push(resolve) === 1) setImmediate(() => this.#turn())
    })
  }

  #turn(): void {
    for (const letThrough of this.#waiting.splice(0, PER_TURN)) letThrough()
    if (this.#waiting.length) setImmediate(() => this.#turn())
  }
}
