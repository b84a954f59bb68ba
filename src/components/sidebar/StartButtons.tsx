import { Plus } from 'lucide-react'
import { ELEMENT_IDS } from '../../constants.ts'
import { useUiText } from '../../i18n/language.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Kbd } from '../widgets/marks.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'

export function StartButtons() {
  const t = useUiText()
  const { newChat, newPrivateChat } = useAppStore.getState()
  return (
    <div className="sidebar-start">
      <ActionButton
        id={ELEMENT_IDS.newChatButton}
        variant="soft"
        icon={Plus}
        aria-label="New chat"
        title="New chat (Ctrl/Cmd+Shift+O)"
        onClick={() => toastFailure(newChat())}
      >
        <span>{t('newChat')}</span> <Kbd>Ctrl Shift O</Kbd>
      </ActionButton>
      <ActionButton
        aria-label="Private chat"
        title="Private chat"
        onClick={() => toastFailure(newPrivateChat())}
      >
        Private
      </ActionButton>
    </div>
  )
}
