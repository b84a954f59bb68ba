import type { App } from '../../common/app.ts'
import type { Chat } from '../../common/chats/chats.ts'
import type { AssistantMessage, ChatMessage } from '../../common/chats/messages.ts'
import type { ModelInfo, ModelMessage } from '../../common/models/models.ts'
import { comesFrom, ownNote } from '../models/origins.ts'
import { type Helper, userContent } from '../uploads/attachments.ts'
import { checkpointBlock, sinceCheckpoint } from './checkpoints.ts'

/** A chat's messages as models read them, from its last checkpoint on. */
export async function historyToMessages(
  app: App,
  chatMessages: ChatMessage[],
  info: ModelInfo,
  chat: Chat,
  helper?: Helper,
): Promise<ModelMessage[]> {
  const { checkpoint, messages } = sinceCheckpoint(chat, chatMessages)
  const history = checkpoint ? [ownNote(checkpointBlock(checkpoint))] : []
  let followsSilence = false
  for (const message of messages) {
    const question = message.role === 'user' ? message : message.compared
    if (question) {
      const content = await userContent(app.store, question.text, question.attachments, info, helper)
      history.push(comesFrom({ role: 'user', content }, message.id, { followsSilence }))
      followsSilence = false
    }
    if (message.role === 'assistant') {
      const said = answerToMessages(message, info)
      followsSilence = !said.length
      for (const answer of said) history.push(comesFrom(answer, message.id))
    }
  }
  return history
}

/** Text and tool calls in turn: the calls of each step are followed by their results. */
export function answerToMessages({ parts = [], model }: AssistantMessage, info: ModelInfo): ModelMessage[] {
  const messages: ModelMessage[] = []
  let current: ModelMessage & { content: string } = { role: 'assistant', content: '' }
  let results: ModelMessage[] = []
  let lastEnd = 0
  const close = () => {
    if (current.content || current.tool_calls) messages.push(current, ...results)
    current = { role: 'assistant', content: '' }
    results = []
  }

  for (const part of parts) {
    if (part.type === 'text') {
      if (part.isNotice) continue
      if (current.tool_calls) close()
      current.content += part.text
    } else if (part.type === 'media') {
      // By these ids a model can have a made picture edited.
      const ids = (part.variations ?? [part.file]).map((file) => file?.id).join(', ')
      current.content += `[Posted by Brennic AI: ${part.kind}, file id ${ids}]\n`
    } else if (part.type === 'tool' && !part.external) {
      // A call that began when all others had ended was made with their results at hand.
      if (current.tool_calls && (part.reasoningDetails || part.startedAt > lastEnd)) close()
      lastEnd = Math.max(lastEnd, part.endedAt ?? Number.POSITIVE_INFINITY)
      const call = { name: part.name, arguments: JSON.stringify(part.args ?? {}) }
      current.tool_calls = [...(current.tool_calls ?? []), { id: part.id, type: 'function', function: call }]
      if (part.reasoningDetails && model?.id === info.id) current.reasoning_details = part.reasoningDetails
      results.push({ role: 'tool', tool_call_id: part.id, content: part.result ?? `(${part.status})` })
    }
  }
  close()
  return messages
}
