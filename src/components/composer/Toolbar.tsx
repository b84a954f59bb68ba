import { CornerDownLeft } from 'lucide-react'
import { useUiText } from '../../i18n/language.ts'
import { choices, controls } from '../../slots/composer.ts'
import { stopAnswer } from '../../store/regenerate.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Entries } from '../widgets/Entries.tsx'
import { turnSideways } from '../widgets/in-view.ts'
import { toastFailure } from '../widgets/toast-failure.ts'
import { SendToAll } from './controls/SendToAll.tsx'
import { useComposer } from './state.ts'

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
