import { messageText } from '../../common/chats/message-text.ts'
import { notFound } from '../../common/errors.ts'
import { asText } from '../../common/text.ts'
import { unlessStopped } from '../../common/time.ts'
import type { ToolContext } from '../../common/tools.ts'
import { summaryText, type VerificationRun } from '../../common/verification.ts'
import { publicRun } from '../verification/run.ts'
import { fields, ofGroup, text } from './arguments.ts'
import { callerOf } from './studies.ts'

const CHECK_MS = 15 * 60_000

export const verifyTools = ofGroup('web', [
  {
    name: 'verify_answer',
    risk: 'web',
    description:
      'Check one finished chat answer claim by claim against live web sources. Returns each claim badged verified, contradicted, unconfirmed or not-checkable, with its evidence. Use it when the user asks to verify or fact-check an answer.',
    parameters: fields([], {
      chat_id: text('Leave out for this chat'),
      message_id: text('Leave out for the last finished answer'),
    }),
    label: ({ message_id }) => `Verify answer ${asText(message_id)}`.trim(),
    timeoutMs: CHECK_MS,
    async run({ chat_id, message_id }, ctx) {
      const { app, signal } = ctx
      const owner = callerOf(ctx)
      const chatId = asText(chat_id) || ctx.chatId || ''
      if (owner && app.store.chatOwner(chatId) !== owner) throw notFound()
      const run = app.verifyAnswer({ chatId, msgId: asText(message_id) || lastAnswer(ctx, chatId), owner })
      await unlessStopped(Promise.resolve(run.work), signal)
      return describe(publicRun(run))
    },
  },
])

/** No model is told the ids of messages. */
const lastAnswer = ({ app }: ToolContext, chatId: string): string =>
  app.store
    .getChat(chatId)
    ?.messages.findLast((one) => one.role === 'assistant' && one.status !== 'streaming' && messageText(one))
    ?.id ?? ''

function describe({ status, error, summary, claims }: VerificationRun): string {
  if (status === 'failed') throw new Error(`Verification failed: ${error}`)
  const lines = (claims ?? []).map(
    ({ verdict, claim, url }) => `- [${verdict}] ${claim}${url && ` (${url})`}`,
  )
  return [summaryText(summary), ...lines, ...(status === 'done' ? [] : ['Verification stopped.'])].join('\n')
}
