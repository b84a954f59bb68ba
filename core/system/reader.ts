import { availableParallelism } from 'node:os'
import { StatusError } from '../../common/errors.ts'
import { Limiter } from '../../common/limits.ts'
import { type Reader, startProcess, startThread } from './reader-process.ts'
import type { WorkerReply } from './reader-worker.ts'

/**
 * Foreign content (documents, pages, patterns written by a model) is taken apart in workers, each
 * task under a time limit, so that a hostile file costs one worker and never the event loop.
 *
 * A task is one file in `reader/` whose default export does the work; here it stands under that file's name.
 */
export interface ReaderTasks {
  excerpt: typeof import('./reader/excerpt.ts').default
  hits: typeof import('./reader/hits.ts').default
  lines: typeof import('./reader/lines.ts').default
  list: typeof import('./reader/list.ts').default
  office: typeof import('./reader/office.ts').default
  page: typeof import('./reader/page.ts').default
  pdf: typeof import('./reader/pdf.ts').default
  replace: typeof import('./reader/replace.ts').default
  search: typeof import('./reader/search.ts').default
  word: typeof import('./reader/word.ts').default
}

type Task = keyof ReaderTasks
type Input<Name extends Task> = Parameters<ReaderTasks[Name]>[0]
type Output<Name extends Task> = Awaited<ReturnType<ReaderTasks[Name]>>

/** These may take long. They never hold the last worker, so that a small file is read at once. */
const SLOW: Task[] = ['office', 'page', 'pdf', 'search', 'word']

/** Parsers take a hundred times the size of what they read, and more of what is made to harm them. */
const APART: Task[] = ['hits', 'office', 'page', 'pdf', 'word']

/** Characters that a task hands back at most: a small file can unfold into gigabytes. */
export const MAX_TEXT = 20_000_000

const MAX_WORKERS = Math.max(2, Math.min(4, availableParallelism()))
const IDLE_MS = 60_000
const TIMEOUT_MS = 30_000
const TOO_MUCH = 'That takes more memory than reading may use. Ask for a smaller part of it.'

const slots = new Limiter(MAX_WORKERS)
const slowSlots = new Limiter(MAX_WORKERS - 1)
const resting = { threads: new Map<Reader, NodeJS.Timeout>(), processes: new Map<Reader, NodeJS.Timeout>() }

export interface ReadOptions {
  /** Counts from the moment a worker takes the task up. */
  timeoutMs?: number
  signal?: AbortSignal
  /** Gets what the task reports before it has ended; a task that is ended early loses none of it. */
  onReport?(item: unknown): void
}

/** The task took longer than it may. */
export class TookTooLong extends Error {}

export function readInWorker<Name extends Task>(
  task: Name,
  input: Input<Name>,
  options: ReadOptions = {},
): Promise<Output<Name>> {
  const work = () => slots.run(() => perform(task, input, options)) as Promise<Output<Name>>
  return SLOW.includes(task) ? slowSlots.run(work) : work()
}

function perform(
  task: Task,
  input: unknown,
  { timeoutMs = TIMEOUT_MS, signal, onReport }: ReadOptions,
): Promise<unknown> {
  if (signal?.aborted) return Promise.reject(new Error('aborted'))
  const idle = APART.includes(task) ? resting.processes : resting.threads
  const worker = takeWorker(idle)
  return new Promise((resolve, reject) => {
    let lastTurn: NodeJS.Immediate | undefined
    const release = () => {
      clearTimeout(timer)
      clearImmediate(lastTurn)
      signal?.removeEventListener('abort', stop)
      worker.off('message', finish).off('error', giveUp).off('exit', leave)
    }
    const finish = (reply: WorkerReply) => {
      if ('report' in reply) return onReport?.(reply.report)
      release()
      rest(worker, idle)
      if ('result' in reply) resolve(reply.result)
      else reject(reply.status ? new StatusError(reply.status, reply.error) : new Error(reply.error))
    }
    const giveUp = (error: Error) => {
      release()
      worker.terminate()
      const { code } = error as NodeJS.ErrnoException
      reject(code === 'ERR_WORKER_OUT_OF_MEMORY' ? new Error(TOO_MUCH) : error)
    }
    const stop = () => giveUp(new Error('aborted'))
    const leave = () => giveUp(new Error(TOO_MUCH))
    const timeOut = () =>
      giveUp(new TookTooLong(`Reading took longer than ${Math.round(timeoutMs / 1000)} s and was stopped.`))
    const timer = setTimeout(() => {
      // Reports that have arrived are heard first.
      lastTurn = setImmediate(timeOut)
    }, timeoutMs)
    signal?.addEventListener('abort', stop, { once: true })
    worker.on('message', finish).on('error', giveUp).on('exit', leave)
    worker.postMessage({ task, input })
  })
}

function takeWorker(idle: Map<Reader, NodeJS.Timeout>): Reader {
  for (const [worker, timer] of idle) {
    clearTimeout(timer)
    idle.delete(worker)
    worker.ref()
    return worker
  }
  const worker = idle === resting.processes ? startProcess() : startThread()
  worker.on('exit', () => idle.delete(worker))
  // A failure after its task concerns nobody any more.
  worker.on('error', () => {})
  return worker
}

function rest(worker: Reader, idle: Map<Reader, NodeJS.Timeout>) {
  const end = () => {
    idle.delete(worker)
    worker.terminate()
  }
  worker.unref()
  idle.set(worker, setTimeout(end, IDLE_MS).unref())
}
