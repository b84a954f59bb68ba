import type { AssistantMessage } from '../../common/chats/messages.ts'
import type { VerificationRun } from '../../common/verification.ts'
import { api, post } from '../api/client.ts'
import { patchMessage } from './lists.ts'
import { changeChat } from './shown-chats.ts'
import { onEvents, type SetState, type Slice } from './state.ts'
import { type RunsById, withReply, withRun } from './studies.ts'

interface VerificationSlice {
  verifications: RunsById<VerificationRun>
  verifyAnswer(chatId: string, msgId: string): Promise<void>
  /** Never fails: what was known stays. */
  refreshVerification(id: string): Promise<void>
}

const take = (run: VerificationRun, set: SetState) =>
  set(({ verifications }) => ({ verifications: withRun(verifications, run) }))

const takeReply = (run: VerificationRun, set: SetState) =>
  set(({ verifications }) => ({ verifications: withReply(verifications, run) }))

/** Gives the answer its card, whoever started the check. */
const markAnswer = ({ id, chatId, msgId }: VerificationRun, set: SetState) =>
  changeChat(set, chatId, (chat) =>
    patchMessage(chat, msgId, (message) => ({ ...message, verificationId: id }) as AssistantMessage),
  )

onEvents({
  'verification.started'(run, set) {
    take(run, set)
    markAnswer(run, set)
  },
  'verification.progress': take,
  'verification.done': take,
})

export const verification: Slice<VerificationSlice> = (set) => ({
  verifications: {},

  async verifyAnswer(chatId, msgId) {
    const run = await post(`/api/chats/${chatId}/messages/${msgId}/verify`)
    takeReply(run, set)
    markAnswer(run, set)
  },

  refreshVerification: (id) =>
    api(`/api/verifications/${id}`).then(
      (run) => takeReply(run, set),
      () => {},
    ),
})
