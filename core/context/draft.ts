import type { ModelMessage } from '../../common/models/models.ts'
import type { ToolDefinition } from '../../common/tools.ts'
import { originOf } from '../models/origins.ts'
import type { Window } from '../models/window.ts'
import { isCheckpointBlock } from './checkpoints.ts'
import { offeredTools, tokensOfTools } from './choose-tools.ts'
import { getCompactionSettings } from './compaction-settings.ts'
import { shortenTexts } from './cut.ts'
import { divide, type Parts, type Shares } from './divide.ts'
import { partsOf, type Talk, type TalkMemory, type TalkParts } from './talk.ts'

/** The next request of a talk before anything that was said is cut. */
export interface Draft {
  /** As it is sent. */
  system: ModelMessage
  tools: ToolDefinition[]
  parts: TalkParts
  /** Tokens that each part would take, and those that it gets. */
  needs: Parts
  shares: Shares
}

export function draftOf(talk: Talk, window: Window, roomForTools?: number): Draft {
  const tools = offeredTools(talk, window, roomForTools)
  const parts = partsOf(talk.messages)
  const system = promptOf(talk, tools, parts)
  const needs: Parts = {
    prompt: window.count(system),
    tools: tokensOfTools(tools, talk.info, window),
    ...tokensOf(parts, window),
  }
  const areToolsChosen = roomForTools !== undefined
  const { threshold } = getCompactionSettings(talk.app)
  const shares = divide(window, needs, { threshold, areToolsChosen })
  if (shares.tools < needs.tools) return draftOf(talk, window, shares.tools)
  if (shares.prompt >= needs.prompt) return { system, tools, parts, needs, shares }
  const shorter = shortenPrompt(talk.memory, system, shares.prompt, window)
  return { system: shorter, tools, parts, needs: { ...needs, prompt: window.count(shorter) }, shares }
}

/** A model server reads all behind the prompt again when that changes, so it is cut once for as long as it fits. */
function shortenPrompt(memory: TalkMemory, system: ModelMessage, most: number, window: Window): ModelMessage {
  const { cutPrompt } = memory
  if (cutPrompt?.of === system.content && window.count(cutPrompt.as) <= most) return cutPrompt.as
  const [as] = shortenTexts([system], window.count(system) - most, window)
  memory.cutPrompt = { of: system.content, as }
  return as
}

const tokensOf = ({ summary, older, last, question, turn }: TalkParts, window: Window) => ({
  summary: window.count(summary),
  older: window.count(older),
  last: window.count(last),
  question: window.count(question),
  turn: window.count(turn),
})

/**
 * Whether older turns are to be summed up now. A long question, such as a pasted log, was cut when it was sent, and in
 * that form the talk may have room for a while. With a summary the server would read all of it again.
 */
export function isOver(talk: Talk, window: Window, draft: Draft): boolean {
  const again = draft.shares.isOver && wordForWord(talk, window, draft)
  if (!again || again.length < talk.messages.length) return draft.shares.isOver
  const { threshold } = getCompactionSettings(talk.app)
  return divide(window, { ...draft.needs, ...tokensOf(partsOf(again), window) }, { threshold }).isOver
}

function promptOf({ memory, systemPrompt }: Talk, offered: ToolDefinition[], parts: TalkParts): ModelMessage {
  const asked = parts.question.at(-1)
  const question = (asked && originOf(asked)) ?? asked
  const tools = offered.map(({ name }) => name).join()
  const { prompt } = memory
  if (prompt && prompt.question === question && prompt.tools === tools) return prompt.message
  const message: ModelMessage = { role: 'system', content: systemPrompt(offered) }
  memory.prompt = { question, tools, message }
  return message
}

/**
 * The messages of the last request as they were sent, and those that have come since: a model server goes on from
 * there, and reads only what is new. Nothing when the talk has begun anew.
 */
export function lastSent({ messages, memory }: Pick<Talk, 'messages' | 'memory'>, window: Window) {
  const { sent } = memory
  if (!sent || sent.size !== window.size || !sent.of.every((message, i) => isSame(message, messages[i])))
    return
  return { ...sent, before: sent.as, since: messages.slice(sent.of.length) }
}

/** All of these, while the window has room for them. */
export function wordForWord(talk: Talk, window: Window, { needs }: Draft): ModelMessage[] | undefined {
  const sent = lastSent(talk, window)
  if (!sent) return
  const grown = [...sent.before, ...sent.since]
  const tokens = needs.prompt + needs.tools + window.count(grown)
  return tokens <= window.room ? grown : undefined
}

/** Each answer begins with another copy of the summary. */
const isSame = (sent: ModelMessage, now: ModelMessage | undefined) =>
  sent === now || (isCheckpointBlock(sent) && sent.content === now?.content)
