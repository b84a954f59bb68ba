/** What an agent brings for others, who work on with it: a stump, an excuse or nothing at all must not pass for that. */
import { type Agent, isReconciler } from '../../common/agents/agent.ts'
import type { ModelMessage, Shortfall } from '../../common/models/models.ts'
import { mayBeExcuse } from '../models/excuse.ts'
import { ownNote } from '../models/origins.ts'
import { wholeReply } from '../models/whole-reply.ts'
import { RESUME_NOTE } from './conversation.ts'

interface Answer {
  text: string
  shortfall?: Shortfall
}

/** A letter may say no, too, and a greeting may ask back: only the model knows whether its words are what was ordered. */
const NO_RESULT =
  'That looks like no whole result. Write it now, from what you have, and short enough for one reply. Only if the task asks for just those words, answer "It stands."'
/** Some add a kind word. */
const STANDS = /^\W*it stands(?! *\w)/i

/** Whether others work on with the answer. Who writes to an agent reads what it says. */
export const isAwaited = ({ swarmId, createdBy, task, parts }: Agent): boolean =>
  (!!swarmId || createdBy === 'workflow') &&
  parts.every((part) => part.type !== 'user' || part.text === task || part.text === RESUME_NOTE)

/** The answer, for which a model that brought none is asked once more in the same conversation. */
export async function resultOf(
  agent: Agent,
  messages: ModelMessage[],
  ask: () => Promise<Answer>,
): Promise<Answer> {
  const first = await ask()
  if (isResult(first)) return first
  if (!first.shortfall) messages.push({ role: 'assistant', content: first.text })
  messages.push(ownNote(NO_RESULT))
  const second = await ask()
  if (first.text.trim() && STANDS.test(second.text)) return first
  const answer = isResult(second) || second.text.length > first.text.length ? second : first
  const { text } = answer
  // A workflow goes on without words: the work may have been done by tools.
  const isMissing = !!agent.swarmId && !text.trim()
  // A merger's task holds the words of those whom it merges.
  wholeReply(
    { content: text, shortfall: isMissing ? 'empty' : undefined },
    isReconciler(agent) ? '' : agent.task,
  )
  return answer
}

const isResult = ({ text, shortfall }: Answer) => !shortfall && !!text.trim() && !mayBeExcuse(text)
