import type { ModelInfo, ModelMessage } from '../../common/models/models.ts'
import { estimateTokens } from '../../common/tokens.ts'
import type { ToolDefinition } from '../../common/tools.ts'
import { tokensOfTurn } from '../context/fit-context.ts'
import { beginsTurn } from '../context/origins.ts'
import { windowOf } from '../context/window.ts'
import { toModelTool } from '../loop/loop.ts'
import { FAMILIES, type ToolFamily, USES } from './families.ts'

const ranked = FAMILIES.toSorted((a, b) => USES.indexOf(a.use) - USES.indexOf(b.use))
const rankOf = new Map(ranked.flatMap(({ tools }, rank) => tools.map(({ name }) => [name, rank])))

/** With these a model can fetch whatever else it needs, so they stay however small the window is. */
const ALWAYS: ToolFamily['use'][] = ['web', 'pc']

/**
 * The tools whose definitions a model's window has room for beside the conversation. Whole families drop out,
 * the least needed first; connectors count as one, the last. What the running turn works with stays, and so
 * do the families of the `wanted` tools.
 */
export function fitTools(
  tools: ToolDefinition[],
  info: ModelInfo,
  conversation: ModelMessage[],
  wanted: string[] = [],
): ToolDefinition[] {
  const turn = conversation.slice(Math.max(0, conversation.findLastIndex(beginsTurn)))
  const called = turn.flatMap(({ tool_calls = [] }) => tool_calls.map((call) => call.function.name))
  const needed = new Set([...called, ...wanted])
  const families = [...Map.groupBy(tools, ({ name }) => rankOf.get(name) ?? ranked.length)]
    .map(([rank, family]) => {
      const stays = ALWAYS.includes(ranked[rank]?.use) || family.some(({ name }) => needed.has(name))
      return { rank, family, stays }
    })
    .sort((a, b) => Number(b.stays) - Number(a.stays) || a.rank - b.rank)

  let room = roomFor(info, conversation, turn)
  const kept = new Set<ToolDefinition>()
  for (const { family, stays } of families) {
    room -= estimateTokens(JSON.stringify(family.map(toModelTool)))
    if (room < 0 && !stays) break
    for (const tool of family) kept.add(tool)
  }
  return tools.filter((tool) => kept.has(tool))
}

/** Half of the window at most, and less where a message with its files or the running turn needs it. */
function roomFor(info: ModelInfo, conversation: ModelMessage[], turn: ModelMessage[]): number {
  const { window, reserve } = windowOf(info)
  const prompt = estimateTokens(conversation.filter(({ role }) => role === 'system'))
  // As much as for the answer is kept for the system prompt and the first results.
  const asked = reserve + longestQuestion(conversation, window - 2 * reserve, reserve / 2)
  return Math.min(window / 2, window - reserve - Math.max(asked, prompt + tokensOfTurn(turn)))
}

/**
 * The tokens of the longest question that a request carries. An earlier one counts too, since the next
 * questions are about the same long file; but only while so little follows it that it is still sent.
 */
function longestQuestion(conversation: ModelMessage[], room: number, maxFollowing: number): number {
  const newest = conversation.findLastIndex(beginsTurn)
  const previous = conversation.slice(0, newest).findLastIndex(beginsTurn)
  let longest = estimateTokens(conversation[newest])
  let following = longest
  for (let i = newest - 1; i >= 0 && following <= maxFollowing; i--) {
    const tokens = estimateTokens(conversation[i])
    // Of those that are too long only the previous one is sent, shortened.
    if (i === previous || (beginsTurn(conversation[i]) && tokens <= room)) longest = Math.max(longest, tokens)
    following += tokens
  }
  return longest
}
