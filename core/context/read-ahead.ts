import type { CompleteOptions } from '../models/complete.ts'
import type { Window } from '../models/window.ts'
import { toModelTools } from './choose-tools.ts'
import { draftOf, wordForWord } from './draft.ts'
import type { Talk } from './talk.ts'

/** Stands where the person's next message will. */
const NEXT = '…'

/**
 * A request that begins as the next one of a talk surely will: with its prompt, its tools and all that was said. A
 * server reads it to answer with one word. Nothing while the talk is too long, since that would then be summed up.
 */
export function beginningOf(
  talk: Talk,
  window: Window,
): Pick<CompleteOptions, 'messages' | 'tools'> | undefined {
  // The next message brings a prompt of its own.
  talk.memory.prompt = undefined
  const draft = draftOf(talk, window)
  const said = wordForWord(talk, window, draft) ?? talk.messages
  const { needs, system, tools } = draft
  if (needs.prompt + needs.tools + window.count(said) > window.room) return
  return {
    messages: [system, ...said, { role: 'user', content: NEXT }],
    tools: toModelTools(tools, talk.info),
  }
}
