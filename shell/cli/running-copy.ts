import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { StatusError } from '../../common/errors.ts'
import { safeJson } from '../../common/json.ts'
import { hasShape, is } from '../../common/shape.ts'
import { sleep } from '../../common/time.ts'
import { config } from '../../core/config.ts'
import { isAlive } from '../../core/system/platform.ts'
import type { CliHost } from './host.ts'

const PROBE_MS = 8000
const CALL_MS = 120_000
const ATTEMPTS = 120

export const NEVER_ANSWERED = 'another Brennic AI is starting but its local API never answered'

/** The copy of the program that works on the data folder, as `session.json` names it. */
export interface RunningCopy {
  port: number
  token: string
  pid: number
}

const SESSION = is.record({
  port: is.required(is.number),
  token: is.required(is.text),
  pid: is.required(is.number),
})

/** Where a job goes: to a running copy, to this process, which then holds the lock, or nowhere. */
export async function instanceOrLock(host: CliHost): Promise<RunningCopy | 'here' | undefined> {
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    const copy = await findInstance(host.dataDir)
    if (copy) return copy
    if (await host.takeLock()) return 'here'
    await sleep(config.instancePoll)
  }
}

export async function findInstance(dataDir: string): Promise<RunningCopy | undefined> {
  try {
    const copy: unknown = JSON.parse(await readFile(join(dataDir, 'session.json'), 'utf8'))
    if (!hasShape(SESSION, copy) || copy.pid === process.pid || !isAlive(copy.pid)) return
    await callCopy(copy, 'GET', '/api/agent-stats', { timeoutMs: PROBE_MS })
    return copy
  } catch {}
}

/** One call of the running copy's local API. A refusal is a `StatusError`. */
export async function callCopy<Reply>(
  { port, token }: RunningCopy,
  method: string,
  path: string,
  { body, timeoutMs = CALL_MS }: { body?: object; timeoutMs?: number },
): Promise<Reply> {
  const response = await fetch(`http://127.0.0.1:${port}${path}`, {
    method,
    headers: { 'x-brennic-token': token, ...(body && { 'Content-Type': 'application/json' }) },
    body: body && JSON.stringify(body),
    signal: AbortSignal.timeout(timeoutMs),
  })
  const reply = safeJson(await response.text())
  if (!response.ok) throw new StatusError(response.status, reply?.error || `HTTP ${response.status}`)
  return reply
}
