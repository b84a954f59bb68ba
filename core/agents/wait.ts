import { isWorking } from '../../common/agents/agent.ts'
import { HOUR } from '../../common/time.ts'
import type { AgentManager } from './agent-manager.ts'

/** For an agent, and for all workers of a swarm. */
export const LONG_WAIT_MS = 4 * HOUR
export const SWARM_WAIT_MS = 24 * HOUR

const PROGRESS_EVERY = 2000

export type Progress = (text: string) => void

/** An agent that a restart has paused is waited for, too: it has no report yet, and will go on. */
export function wait(manager: AgentManager, ids: string[], timeoutMs: number, signal?: AbortSignal) {
  const works = (id: string) => {
    const agent = manager.get(id)
    return !!agent && isWorking(agent)
  }
  return new Promise<void>((resolve) => {
    let left: string[] = []
    const check = () => {
      // This check runs at the end of every agent's run, and mostly needs to look at one agent only.
      while (left.length && !works(left.at(-1)!)) left.pop()
      if (!left.length) left = ids.filter(works)
      if (!left.length || signal?.aborted) finish()
    }
    const finish = () => {
      clearTimeout(timer)
      signal?.removeEventListener('abort', finish)
      manager.waiters.delete(check)
      resolve()
    }
    const timer = setTimeout(finish, timeoutMs).unref()
    signal?.addEventListener('abort', finish)
    manager.waiters.add(check)
    check()
  })
}

export function checkWaiters({ waiters }: AgentManager): void {
  for (const check of waiters) check()
}

export async function waitWithProgress(
  manager: AgentManager,
  ids: string[],
  timeoutMs: number,
  signal?: AbortSignal,
  progress?: Progress,
): Promise<void> {
  if (!progress) return wait(manager, ids, timeoutMs, signal)
  const tell = () => {
    const known = ids.flatMap((id) => manager.get(id) ?? [])
    const working = known.filter(isWorking)
    const done = known.filter(({ status }) => status === 'done').length
    const others = known.length - working.length - done
    const held = working.find(({ retry }) => retry && retry.at > Date.now())
    const why = held ? ` (waiting: ${held.retry!.said})` : ''
    progress(`${done} of ${known.length} agents finished${others ? `, ${others} did not` : ''}${why}`)
  }
  tell()
  const timer = setInterval(tell, PROGRESS_EVERY).unref()
  await wait(manager, ids, timeoutMs, signal)
  clearInterval(timer)
  tell()
}
