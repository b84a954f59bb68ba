import type { ModelInfo, ModelMessage } from '../../common/models/models.ts'
import { estimateTokens } from '../../common/tokens.ts'
import type { ToolDefinition } from '../../common/tools.ts'
import { windowOf } from '../context/fit-context.ts'
import { beginsTurn } from '../context/origins.ts'
import { toModelTool } from '../loop/loop.ts'
import { FAMILIES, USES } from './families.ts'

const ranked = FAMILIES.toSorted((a, b) => USES.indexOf(a.use) - USES.indexOf(b.use))
const rankOf = new Map(ranked.flatMap(({ tools }, rank) => tools.map(({ name }) => [name, rank])))

/**
 * The tools whose definitions a model's window has room for beside what the person has sent in this
 * conversation. Whole families drop out, the least needed first; connectors count as one, the last.
 */
export function fitTools(
  tools: ToolDefinition[],
  info: ModelInfo,
  conversation: ModelMessage[],
): ToolDefinition[] {
  let room = roomFor(info, conversation)
  const kept = new Set<ToolDefinition>()
  const families = Map.groupBy(tools, ({ name }) => rankOf.get(name) ?? ranked.length)
  for (const [, family] of [...families].sort(([a], [b]) => a - b)) {
    room -= estimateTokens(JSON.stringify(family.map(toModelTool)))
    if (room < 0) break
    for (const tool of family) kept.add(tool)
  }
  return tools.filter((tool) => kept.has(tool))
}

/** Half of the window at most, and less where a message needs it, with its files. */
function roomFor(info: ModelInfo, conversation: ModelMessage[]): number {
  const { window, reserve } = windowOf(info)
  const half = window / 2
  // Not only the newest: the next question is about the same long file, and wants to find it there.
  const longest = Math.max(0, ...conversation.filter(beginsTurn).map((message) => estimateTokens(message)))
  // As much as for the answer is kept for the system prompt and the first results.
  const beside = window - 2 * reserve - longest
  // A message that is too long by itself gets shortened anyway, and tools help to read the rest of it.
  return beside > 0 ? Math.min(half, beside) : half
}
