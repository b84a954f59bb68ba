import { useRef, useState } from 'react'
import { errorText } from '../../../common/errors.ts'
import { makeIdempotencyKey, type RecoveryCard } from '../../../common/recovery.ts'
import { post } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { type FailureSource, failureId, failureText } from './recovery-source.ts'

export interface RetrySource extends FailureSource {
  chatId?: string | null
  agentId?: string
  /** A better retry than the core's general one, for holders that know one; null where none is possible. */
  onRetry?: ((card: RecoveryCard) => unknown) | null
}

interface RetryReply {
  duplicate?: boolean
  /** What the tool said this time. */
  text?: string
}

export interface RetryOutcome {
  text: string
  failed?: boolean
}

const ALREADY_RAN = 'This retry already ran; nothing was done again.'

/** Runs one retry at a time, and tells what came of the last one. */
export function useRetry(card: RecoveryCard, source: RetrySource) {
  const [isBusy, setBusy] = useState(false)
  const [outcome, setOutcome] = useState<RetryOutcome>()
  const usedKeys = useRef(new Set<string>())

  async function run(work: () => unknown): Promise<void> {
    if (isBusy) return
    setBusy(true)
    setOutcome(undefined)
    try {
      const reply = (await work()) as RetryReply | undefined
      if (reply?.duplicate) setOutcome({ text: ALREADY_RAN })
      else if (reply?.text) setOutcome({ text: reply.text })
    } catch (error) {
      useAppStore.getState().toast(errorText(error), 'bad')
      setOutcome({ text: errorText(error), failed: true })
    } finally {
      setBusy(false)
    }
  }

  async function askCore(): Promise<RetryReply> {
    const idempotencyKey = unusedKey(card.idempotencyKey, usedKeys.current)
    const body = retryRequest(card, source, idempotencyKey)
    const reply = post<RetryReply>('/api/recovery/retry', body)
    return reply.finally(() => usedKeys.current.add(idempotencyKey))
  }

  const retry = () => run(() => (source.onRetry ? source.onRetry(card) : askCore()))
  return { isBusy, outcome, run, retry }
}

/** The core runs each key once. After a retry has ended, the next one is a new wish with the key of the old key. */
function unusedKey(key: string, used: Set<string>): string {
  let free = key
  while (used.has(free)) free = makeIdempotencyKey(free)
  return free
}

function retryRequest(card: RecoveryCard, source: RetrySource, idempotencyKey: string) {
  const { part, message, chatId, agentId, toolName } = source
  const tool = toolName ?? part?.name ?? null
  const { type } = card.retryAction
  return {
    chatId: chatId ?? null,
    msgId: message?.id ?? null,
    partId: failureId(source) ?? null,
    agentId,
    tool,
    args: part?.args ?? {},
    idempotencyKey,
    // The media retry is for whole messages; a step runs its tool again.
    action: tool && type === 'retry-media' ? 'retry-tool' : type,
    // The core makes the next card of the failure's text, which an agent would take for an order.
    ...(!agentId && { message: failureText(source) }),
    status: card.status,
    provider: card.provider,
    risk: card.risk,
  }
}
