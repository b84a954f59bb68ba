import type { ReasoningPart, ToolPart } from '../../../common/chats/messages.ts'
import { countNoun, factsLine, lowerFirst } from '../../../common/text.ts'
import { describeToolCall, summarizeActivity } from './phrasing.ts'

export type ActivityItem = ToolPart | ReasoningPart

const activeToolStatuses = ['running', 'pending', 'awaiting_approval']

export const isActive = ({ status }: ToolPart) => activeToolStatuses.includes(status)

/** What a run of steps and thoughts is doing now. */
interface Activity {
  steps: ToolPart[]
  /** Waits for the person. */
  asking?: ToolPart
  running?: ToolPart
  isThinking: boolean
}

export function activityOf(items: ActivityItem[], live: boolean): Activity {
  const steps = items.filter((item) => item.type === 'tool')
  const running = steps.find(isActive)
  return {
    steps,
    asking: steps.find(({ status }) => status === 'awaiting_approval'),
    running,
    isThinking: live && !running && items.at(-1)?.type === 'reasoning',
  }
}

export function activityText({ steps, asking, running, isThinking }: Activity): string {
  if (asking) return `Needs your OK: ${lowerFirst(describeToolCall(asking).now)}`
  if (running) return `${describeToolCall(running).now}…${running.progress ? ` ${running.progress}` : ''}`
  if (isThinking) return 'Thinking…'
  return steps.length ? summaryOf(steps) : 'Thought it through'
}

/** Only what was done counts as done; what failed or was refused is named after it. */
function summaryOf(steps: ToolPart[]): string {
  const {
    error: failed = [],
    denied = [],
    done = [],
  } = Object.groupBy(steps, ({ status }) => (status === 'error' || status === 'denied' ? status : 'done'))
  return factsLine(
    done.length && summarizeActivity(done),
    failed.length && `${countNoun(failed.length, 'step')} didn't work`,
    denied.length && `${countNoun(denied.length, 'step')} skipped`,
  )
}
