import { RefreshCw, Volume2 } from 'lucide-react'
import { messageText } from '../../../common/chats/message-text.ts'
import type { AssistantMessage } from '../../../common/chats/messages.ts'
import { factsLine } from '../../../common/text.ts'
import { formatTokens } from '../../../common/tokens.ts'
import { useUiText } from '../../i18n/language.ts'
import { type AnswerProps, answerActions, offers } from '../../slots/messages.ts'
import { useIsBusy } from '../../store/pane-hooks.ts'
import { regenerate } from '../../store/regenerate.ts'
import { speakText } from '../../store/speech.ts'
import { IconButton } from '../widgets/buttons.tsx'
import { Entries } from '../widgets/Entries.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import { BranchButton } from './BranchButton.tsx'
import { CopyButton } from './CopyButton.tsx'
import { Rating } from './Rating.tsx'
import { SavedButtons } from './SavedButtons.tsx'

/** What can be done with an answer that has ended, and what it took. */
export function AnswerFooter(props: AnswerProps) {
  const t = useUiText()
  const { message, chatId, isLast } = props
  const text = messageText(message)
  return (
    <footer className="note">
      <Rating message={message} chatId={chatId}>
        <CopyButton label={t('copyReply')} text={text} isMarkdown />
        <SavedButtons message={message} chatId={chatId} />
        <IconButton
          icon={Volume2}
          label="Read reply aloud"
          disabled={!text}
          onClick={() => speakText(text)}
        />
        {offers(message, 'branch') && <BranchButton chatId={chatId} msgId={message.id} />}
        {isLast && offers(message, 'regenerate') && <RegenerateButton chatId={chatId} msgId={message.id} />}
        <Entries of={answerActions} {...props} />
      </Rating>
      {message.usage && <span>{describeUsage(message)}</span>}
    </footer>
  )
}

function RegenerateButton({ chatId, msgId }: { chatId: string; msgId: string }) {
  const t = useUiText()
  if (useIsBusy(chatId)) return null
  return (
    <IconButton
      icon={RefreshCw}
      label={t('regenerate')}
      onClick={() => toastFailure(regenerate(chatId, msgId))}
    />
  )
}

/** "1.2k in · 350 out · 3 steps · 8.4s · 41 tok/s · $0.0012", without what is not known. */
function describeUsage({ usage, model }: AssistantMessage): string {
  if (!usage) return ''
  const { prompt, completion, steps = 1, durationMs, tps, cost } = usage
  return factsLine(
    `${formatTokens(prompt)} in`,
    `${formatTokens(completion)} out`,
    steps > 1 && `${steps} steps`,
    durationMs && `${(durationMs / 1000).toFixed(1)}s`,
    tps && `${Math.round(tps)} tok/s`,
    model?.provider === 'openrouter' && `$${(cost ?? 0).toFixed(4)}`,
  )
}
