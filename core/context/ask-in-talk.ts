import type { CompleteOptions } from '../models/complete.ts'
import { ownNote } from '../models/origins.ts'
import type { Window } from '../models/window.ts'
import { toModelTools } from './choose-tools.ts'
import { shortenTexts } from './cut.ts'
import { draftOf, lastSent, wordForWord } from './draft.ts'
import type { Talk } from './talk.ts'

/** With fewer tokens left in the window, an answer would break off. */
const SHORTEST_ANSWER = 300

export interface AsideOptions extends Pick<CompleteOptions, 'once' | 'isAside' | 'signal' | 'meta'> {
  maxTokens: number
}

/**
 * Asks something of the program's own at the end of a talk with a local server. That has read everything before it
 * and keeps it in mind, so this costs a second, and the person's next message finds the talk as it was. Nothing where
 * there is no such talk, or no room in it.
 */
export async function askInTalk(
  talk: Talk,
  window: Window,
  question: string,
  { maxTokens, ...options }: AsideOptions,
): Promise<string | undefined> {
  const { app, ref, info } = talk
  if (info.provider !== 'local') return
  const draft = draftOf(talk, window)
  // A question that still waits for its answer would be answered instead.
  const { question: asked, turn } = draft.parts
  const answered = turn.length ? talk.messages : talk.messages.slice(0, talk.messages.length - asked.length)
  const before = { ...talk, messages: answered }
  const sent = answered.length ? lastSent(before, window) : undefined
  if (!sent) return
  // Where not all has room, the beginnings do of what has come since, such as the result of a tool.
  const since = wordForWord(before, window, draft) ? sent.since : shortenTexts(sent.since, Infinity, window)
  const messages = [draft.system, ...sent.before, ...since, ownNote(question)]
  const left = window.size - draft.needs.tools - window.count(messages)
  if (left < SHORTEST_ANSWER) return
  const tools = toModelTools(draft.tools, info)
  const { content } = await app.models.complete({
    ...options,
    ref,
    messages,
    tools,
    maxTokens: Math.min(maxTokens, left),
    reasoningEffort: 'minimal',
  })
  return content.trim()
}
