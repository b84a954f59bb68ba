/** What web chats ask of this PC. It runs with this PC's own tools, under this PC's own rules. */
import type { App } from '../../common/app.ts'
import { errorText } from '../../common/errors.ts'
import { safeJson } from '../../common/json.ts'
import { LINK_TOOL_NAMES } from '../../common/pc-tools.ts'
import { isRecord } from '../../common/records.ts'
import { asText } from '../../common/text.ts'
import type { ToolImage } from '../../common/tools.ts'
import { callTool } from '../loop/call-tool.ts'
import { TIME_LIMIT } from '../loop/in-time.ts'
import { IS_WIN, shellName } from '../system/platform.ts'
import { linkSettings } from './settings.ts'
import type { WebLink } from './web-link.ts'

const CANCELLED = 'Stopped by the web chat.'
const CLOSED = 'Stopped: the web link closed.'
const DENIED =
  'The person at this PC denied this action. Do not retry it; ask them or choose another approach.'

interface Outcome {
  ok: boolean
  text: string
  images?: ToolImage[]
}

const failed = (text: string): Outcome => ({ ok: false, text })

export function stopCalls({ calls }: WebLink): void {
  for (const stop of calls.values()) stop.abort(CLOSED)
}

export async function onMessage(link: WebLink, text: string): Promise<void> {
  const frame = safeJson<unknown>(text)
  if (!isRecord(frame) || typeof frame.id !== 'string') return
  const { type, id } = frame
  if (type === 'cancel') link.calls.get(id)?.abort(CANCELLED)
  // A call that comes twice runs once; a second run could not be stopped either.
  if (type !== 'call' || link.calls.has(id)) return

  const stop = new AbortController()
  link.calls.set(id, stop)
  const outcome = await runCall(link.app, frame, stop.signal)
  link.calls.delete(id)
  if (link.state === 'linked') link.socket?.send(JSON.stringify({ type: 'result', id, ...outcome }))
}

async function runCall(app: App, frame: Record<string, unknown>, signal: AbortSignal): Promise<Outcome> {
  const name = asText(frame.name)
  if (!LINK_TOOL_NAMES.includes(name)) {
    return failed(`${name} is not available through the web link. Only this PC's tools can be used.`)
  }
  const tool = app.tools.forMain().find((tool) => tool.name === name)
  if (!tool) return failed(`This PC has no tool named ${name}.`)

  const autoApprove = frame.approved === true && linkSettings(app).webApprovals !== false
  const caller = { chatId: null, via: 'web chat', autoApprove }
  const args = isRecord(frame.args) ? frame.args : {}
  try {
    const result = await callTool(app, tool, args, caller, {
      signal,
      timeoutMs: tool.timeoutMs ?? TIME_LIMIT,
    })
    if (!result) return failed(DENIED)
    const images = result.images?.map(({ mime, data }) => ({ mime, data }))
    // No model can tell from afar what it is on, and the tool's name speaks of Windows.
    const shell = name === 'run_powershell' && !IS_WIN ? `[${shellName()}] ` : ''
    return { ok: true, text: shell + (result.text ?? ''), ...(images?.length && { images }) }
  } catch (error) {
    return failed(signal.aborted ? signal.reason : `Error: ${errorText(error)}`)
  }
}
