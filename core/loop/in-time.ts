import { unlessStopped, withTimeout } from '../../common/time.ts'
import type { ToolDefinition } from '../../common/tools.ts'

/** For a tool that names none of its own. */
export const TIME_LIMIT = 180_000

/** Waits until the work is done, its time is up or the signal fires. Work that comes too late goes on unheard. */
export const inTime = <T>(
  work: Promise<T>,
  { name, timeoutMs = TIME_LIMIT }: Pick<ToolDefinition, 'name' | 'timeoutMs'>,
  signal: AbortSignal,
): Promise<T> => withTimeout(unlessStopped(work, signal), timeoutMs, name)
