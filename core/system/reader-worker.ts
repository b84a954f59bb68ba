import { parentPort, Worker } from 'node:worker_threads'
import { errorText } from '../../common/errors.ts'

/** `loaded` comes first: from then on the time is the task's own. */
export type WorkerReply =
  { loaded: true } | { report: unknown } | { result: unknown } | { error: string; status?: number }

/** Bytes. No limit of the engine counts buffers, and a file of a few KB can fill gigabytes of them. */
const MAX_MEMORY = 1.5 * 1024 ** 3
/** Beside the work, which may never let go of its thread. */
const END_WHEN_FULL = `setInterval(() => {
  if (process.memoryUsage.rss() > ${MAX_MEMORY}) process.kill(process.pid, 'SIGKILL')
}, 100)`

if (!parentPort) new Worker(END_WHEN_FULL, { eval: true }).unref()

// What a library forgot to wait for must not end the worker under its next task.
process.on('unhandledRejection', () => {})

// The worker runs as a thread or as a process of its own.
const post = (reply: WorkerReply) => (parentPort ? parentPort.postMessage(reply) : process.send!(reply))
const report = (item: unknown) => post({ report: item })

const inbox = (parentPort ?? process) as NodeJS.Process
inbox.on('message', async ({ file, input }: { file: string; input: unknown }) => {
  let reply: WorkerReply
  try {
    const { default: work } = await import(file)
    post({ loaded: true })
    reply = { result: await work(input, report) }
  } catch (error) {
    reply = { error: errorText(error), status: (error as { status?: number }).status }
  }
  post(reply)
})
