import type { Agent } from '../../common/agents/agent.ts'
import { citedByAddress } from '../../common/chats/citations.ts'
import type { TextPart } from '../../common/chats/messages.ts'
import { truncate } from '../../common/text.ts'

export const REPORT_LENGTH = 40_000
const LATEST_OUTPUT = 2000

/** An agent's answer for others, who have not its numbered sources. */
export const answerOf = ({ result, sources }: Pick<Agent, 'result' | 'sources'>): string =>
  citedByAddress(result ?? '', sources)

export function report(agent: Agent, max = REPORT_LENGTH): string {
  const { name, id, status, startedAt, endedAt, model } = agent
  const seconds = startedAt ? Math.round(((endedAt ?? Date.now()) - startedAt) / 1000) : 0
  return `### ${name} (${id}) — ${status}, ${seconds}s, model ${model.id}\n${outcome(agent, max)}`
}

function outcome(agent: Agent, max: number): string {
  if (agent.status === 'done') return truncate(answerOf(agent), max)
  if (agent.error) return `Error: ${agent.error}`
  return `Still working. Latest output: ${truncate(latestText(agent), LATEST_OUTPUT)}`
}

export const latestText = ({ parts }: Agent) =>
  parts.findLast((part): part is TextPart => part.type === 'text')?.text ?? ''
