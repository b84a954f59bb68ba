import { parentPort } from 'node:worker_threads'
import { errorText } from '../../common/text.ts'

export type WorkerReply = { report: unknown } | { result: unknown } | { error: string; status?: number }

// What a library forgot to wait for must not end the worker under its next task.
process.on('unhandledRejection', () => {})

const report = (item: unknown) => parentPort!.postMessage({ report: item })

parentPort!.on('message', async ({ task, input }: { task: string; input: unknown }) => {
  let reply: WorkerReply
  try {
    const { default: work } = await import(`./reader/${task}.ts`)
    reply = { result: await work(input, report) }
  } catch (error) {
    reply = { error: errorText(error), status: (error as { status?: number }).status }
  }
  parentPort!.postMessage(reply)
})
