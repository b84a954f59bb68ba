import { fork } from 'node:child_process'
import type { EventEmitter } from 'node:events'
import { fileURLToPath } from 'node:url'
import { Worker } from 'node:worker_threads'
import { endWithUs } from './platform.ts'

const HEAP_MB = 512
const SCRIPT = new URL('./reader-worker.ts', import.meta.url)

/** Whoever does tasks beside the event loop, one after the other. */
export interface Reader extends EventEmitter {
  postMessage(message: unknown): void
  terminate(): void
  /** Whether it keeps the program from ending. */
  ref(): void
  unref(): void
}

export const startThread = (): Reader =>
  new Worker(SCRIPT, { resourceLimits: { maxOldGenerationSizeMb: HEAP_MB } }) as unknown as Reader

/** A thread that runs out of memory between two checks takes the whole program with it; a process does not. */
export function startProcess(): Reader {
  const child = fork(fileURLToPath(SCRIPT), {
    execArgv: [`--max-old-space-size=${HEAP_MB}`],
    serialization: 'advanced',
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  })
  endWithUs(child)
  const { ref, unref } = child
  return Object.assign(child, {
    postMessage: (message: object) => void child.send(message, () => {}),
    terminate: () => void child.kill('SIGKILL'),
    ref() {
      ref.call(child)
      child.channel?.ref()
    },
    unref() {
      unref.call(child)
      child.channel?.unref()
    },
  })
}
