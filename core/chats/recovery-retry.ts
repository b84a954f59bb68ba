import type { App } from '../../common/app.ts'
import type { ToolPart } from '../../common/chats/messages.ts'
import {
  claimIdempotencyKey,
  explainError,
  makeIdempotencyKey,
  type RecoveryCard,
} from '../../common/recovery.ts'
import type { WebUser } from '../../common/state.ts'
import { callTool } from '../loop/call-tool.ts'

const AGENT_INSTRUCTION =
  'Please retry the last failed step. Use the same prompt and files; do not re-run steps that already succeeded.'
const AGENT_GROUPS = ['web', 'pc', 'browser', 'cloudflare', 'github', 'daduv', 'mcp', 'memory', 'signups']

/** What a recovery card's Retry sends. Which fields are there decides what is retried. */
interface RetryRequest {
  idempotencyKey?: string | null
  chatId?: string | null
  msgId?: string | null
  partId?: string | null
  agentId?: string | null
  tool?: string | null
  args?: Record<string, unknown> | null
  action?: string | null
  kind?: string | null
  /** The Direct to media message. */
  messageId?: string | null
  /** What an agent is told. */
  message?: string | null
  owner?: string | null
  [description: string]: unknown
}

interface RetryReply {
  ok: boolean
  duplicate?: true
  denied?: true
  action?: 'duplicate-prevented' | 'regenerate' | 'message' | 'retry-media' | 'tool'
  text?: string
  error?: string
  idempotencyKey?: string
}

const refusal = (error: string): RetryReply => ({ ok: false, error })

/** Carries out one retry that the person asked for, and the same one only once. */
export async function handleRecoveryRetry(
  app: App,
  request: RetryRequest = {},
  who?: Pick<WebUser, 'user'> | null,
): Promise<RetryReply> {
  const { partId, msgId, agentId, tool, chatId } = request
  const idempotencyKey =
    request.idempotencyKey ||
    makeIdempotencyKey(`${partId || msgId || agentId || tool || ''}:${chatId || ''}`)
  app._recoverySeen ??= new Map()
  // Failures that read alike get one key: model servers repeat their call ids, and an agent may fail twice.
  const claim = [idempotencyKey, chatId, agentId, msgId].join(' ')
  if (!claimIdempotencyKey(claim, app._recoverySeen))
    return { ok: true, duplicate: true, idempotencyKey, action: 'duplicate-prevented' }

  const card = explainError(request)
  app.events.emit('recovery.explained', { recovery: card, chatId, msgId, tool, partId })
  keepCard(app, request, card)
  const reply = await retry(app, request, who?.user)
  return reply.ok || reply.denied ? { ...reply, idempotencyKey } : reply
}

/** Puts the fresh card where the old one was shown. */
function keepCard(app: App, { chatId, msgId, partId }: RetryRequest, card: RecoveryCard) {
  const chat = chatId && partId ? app.store.getChat(chatId) : undefined
  if (!chat) return
  for (const message of chat.messages) {
    if (message.role !== 'assistant' || (msgId && message.id !== msgId)) continue
    const part = message.parts.find((part): part is ToolPart => part.type === 'tool' && part.id === partId)
    if (!part && !msgId) continue
    if (part) part.meta = { ...part.meta, recovery: card }
    else message.recovery = card
    app.store.saveChat(chat, true)
    return
  }
}

async function retry(app: App, request: RetryRequest, user?: string): Promise<RetryReply> {
  const { action, agentId, chatId, msgId, messageId, tool } = request
  const answer = chatId && msgId && !agentId && !tool
  if (action === 'regenerate' || answer) {
    app.chats.regenerate(chatId ?? '', msgId ?? '')
    return { ok: true, action: 'regenerate' }
  }
  if (agentId) {
    app.agents.message(agentId, request.message || AGENT_INSTRUCTION)
    return { ok: true, action: 'message' }
  }
  if (request.kind === 'media' || action === 'retry-media') {
    if (!app.retryMedia || !chatId || !messageId) return refusal('Media retry needs a chat and message.')
    await app.retryMedia(chatId, messageId)
    return { ok: true, action: 'retry-media' }
  }
  if (tool) return retryTool(app, request, tool, user)
  return refusal('Nothing to retry: pass a chat/message, an agent, or a tool.')
}

async function retryTool(app: App, request: RetryRequest, name: string, user?: string): Promise<RetryReply> {
  const tool = [...app.tools.forMain(), ...app.tools.forAgent(AGENT_GROUPS)].find(
    (tool) => tool.name === name,
  )
  if (!tool) return refusal(`No tool ${name}`)
  const owner = user || request.owner || ctxOwner(app, request)
  const result = await callTool(app, tool, request.args ?? {}, { chatId: request.chatId ?? null, owner })
  if (!result) return { ok: false, denied: true, error: 'Denied by the user' }
  return { ok: true, action: 'tool', text: result.text }
}

/** Whose work failed: the chat's owner, else the agent's. */
function ctxOwner(app: App, { chatId, agentId }: RetryRequest): string | undefined {
  return (chatId && app.store.chatOwner(chatId)) || (agentId && app.agents.get(agentId)?.owner) || undefined
}
