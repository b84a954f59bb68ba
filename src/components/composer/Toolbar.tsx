import { CornerDownLeft } from 'lucide-react'
import { api } from '../../api/client.ts'
import { useUiText } from '../../i18n/language.ts'
import { choices, controls } from '../../slots/composer.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Entries } from '../widgets/Entries.tsx'
import { SendToAll } from './controls/SendToAll.tsx'
import { useComposer } from './state.ts'

export function Toolbar() {
  const { chatId, paneIndex, isAnswering, canSend, send } = useComposer()
  const t = useUiText()
  return (
    <div className="composer-toolbar">
      <div className="composer-tools">
        <div>
          <Entries of={controls} />
        </div>
        <div>
          <Entries of={choices} />
        </div>
      </div>
      {isAnswering && (
        <ActionButton
          size="sm"
          variant="danger"
          onClick={() => void api(`/api/chats/${chatId}/stop`, { method: 'POST' }).catch(() => {})}
        >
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
  )
}
