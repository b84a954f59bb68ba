import { CornerDownLeft } from 'lucide-react'
import { api } from '../../api/client.ts'
import { useUiText } from '../../i18n/language.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { SendToAll } from './controls/SendToAll.tsx'
import { controls } from './registry/controls.ts'
import { useComposer } from './state.ts'

export function Toolbar() {
  const { chatId, paneIndex, isAnswering, canSend, send } = useComposer()
  const t = useUiText()
  return (
    <div className="toolbar">
      <div className="tools">
        {controls.map((Control) => (
          <Control key={Control.name} />
        ))}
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
