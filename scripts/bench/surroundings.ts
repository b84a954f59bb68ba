/** What the benchmarks need around the program. All of it goes at the end of the block that asked for it. */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempDisposable } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Chat } from '../../common/chats/chats.ts'
import { config } from '../../core/config.ts'
import type { CoreProcess } from '../../test/core-process.ts'

export const freshFolder = () => mkdtempDisposable(join(tmpdir(), 'brennic-bench-'))

/** Runs a model server of this folder in a process of its own. It is the router for all that starts from now on. */
export async function startModel(file: string, ...args: string[]): Promise<Disposable> {
  const child = fork(join(import.meta.dirname, file), args)
  const [port] = await once(child, 'message')
  config.openrouterApi = `http://127.0.0.1:${port}`
  return { [Symbol.dispose]: () => void child.kill() }
}

/** The chat has its name already, so that no request for a title runs beside the measured one. */
export async function newChat(core: CoreProcess): Promise<string> {
  const { id }: Chat = await core.post('/api/chats')
  await core.patch(`/api/chats/${id}`, { title: 'Measured' })
  return id
}

/** The figure that so many of them do not exceed. */
export const at = (figures: number[], share: number): number =>
  figures.toSorted((one, other) => one - other)[Math.floor((figures.length - 1) * share)] ?? 0
