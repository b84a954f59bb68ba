import { useUiText } from '../../i18n/language.ts'
import type { BarProps } from '../../slots/bars.ts'
import { NoAnswer } from './NoAnswer.tsx'

/** The invitation that stands in a chat without messages. */
export function EmptyChat({ chatId }: BarProps) {
  const t = useUiText()
  return (
    <div className="chat-invitation">
      <h1>{t('emptyTitle')}</h1>
      <p>{t('emptySubtitle')}</p>
      <NoAnswer chatId={chatId} />
    </div>
  )
}
