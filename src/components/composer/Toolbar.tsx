import { CornerDownLeft } from 'lucide-react'
import type { WheelEvent } from 'react'
import { useUiText } from '../../i18n/language.ts'
import { choices, controls } from '../../slots/composer.ts'
import { stopAnswer } from '../../store/regenerate.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Entries } from '../widgets/Entries.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import { SendToAll } from './controls/SendToAll.tsx'
import { useComposer } from './state.ts'

/** Where the row scrolls, a mouse's wheel moves it. */
function turnSideways({ currentTarget: row, deltaX, deltaY }: WheelEvent): void {
  if (!deltaX) row.scrollBy({ left: row.matches(':dir(rtl)') ? -deltaY : deltaY })
}

export function Toolbar() {
  const { chatId, paneIndex, isAnswering, canSend, send } = useComposer()
  const t = useUiText()
  return (
    <div className="composer-toolbar">
      <div className="composer-tools" onWheel={turnSideways}>
        <div className="composer-controls">
          <Entries of={controls} />
        </div>
        <Entries of={choices} />
      </div>
      <div className="composer-sending">
        {isAnswering && (
          <ActionButton size="sm" variant="danger" onClick={() => chatId && toastFailure(stopAnswer(chatId))}>
            {t('stop')}
          </ActionButton>
        )}
        <SendToAll />
        <ActionButton
          size="sm"
          variant="primary"
          aria-label={paneIndex === null ? undefined : `Send pane ${paneIndex + 1}`}
          title="Send (Enter)"
          disabled={!canSend}
          onClick={send}
        >
          {t('send')} <CornerDownLeft className="flip" />
        </ActionButton>
      </div>
    </div>
  )
}
