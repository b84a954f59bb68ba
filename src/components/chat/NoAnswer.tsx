import { Monitor } from 'lucide-react'
import type { ModelRef } from '../../../common/models/models.ts'
import type { AppStatus } from '../../../common/state.ts'
import { isLimitedWebUser } from '../../store/start.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { focusMessageBox } from '../widgets/focus-message-box.ts'
import { modelLabel } from '../widgets/format.ts'
import { toastFailure } from '../widgets/toast-failure.ts'

/** Why a model of this provider cannot answer now; nothing when it can. */
const REASONS: Record<ModelRef['provider'], (status: AppStatus) => string | false> = {
  openrouter: ({ openrouter: { connected, error } }) =>
    !connected &&
    (error ? 'the saved key of its account is not accepted' : 'its account is not connected yet'),
  local: ({ local }) => !local.up && 'no local model server is running',
  hermes: ({ hermes }) => !hermes.up && 'its agent server is not running',
}

/** While the chosen model cannot answer: says so before anything is typed in vain, and offers what helps at once. */
export function NoAnswer({ chatId }: { chatId: string | null }) {
  const status = useAppStore((state) => state.status)
  const model = useAppStore((state) => state.currentModel(chatId))
  const models = useAppStore((state) => state.models)
  const web = useAppStore((state) => state.web)
  const reason = status && model && REASONS[model.provider]?.(status)
  if (!reason) return null

  const { setModelForChat, saveSettings, setUi } = useAppStore.getState()
  const local = isLimitedWebUser(web) ? undefined : status.local.models[0]

  async function takeLocal({ provider, id, server }: ModelRef): Promise<void> {
    const taken = { provider, id, server }
    await setModelForChat(chatId, taken)
    focusMessageBox()
    // Every new chat would stand before the same notice.
    const isDefault = useAppStore.getState().settings?.chatModel.provider === model?.provider
    if (isDefault) await saveSettings({ chatModel: taken })
  }

  return (
    <div className="notice chat-no-answer" data-tone="warn" role="status">
      <p>
        {modelLabel(model, models)} cannot answer: {reason}.
      </p>
      <div className="actions">
        {local && (
          <ActionButton
            size="sm"
            variant="primary"
            icon={Monitor}
            onClick={() => toastFailure(takeLocal(local))}
          >
            <span className="truncate">Use {modelLabel(local, models)} on this PC</span>
          </ActionButton>
        )}
        <ActionButton
          size="sm"
          variant={local ? 'default' : 'primary'}
          onClick={() => setUi({ settings: true, settingsTab: 'accounts', settingsSection: 'OpenRouter' })}
        >
          Connect an account
        </ActionButton>
        {!local && !isLimitedWebUser(web) && (
          <ActionButton
            size="sm"
            icon={Monitor}
            onClick={() =>
              setUi({ settings: true, settingsTab: 'models', settingsSection: 'Local model servers' })
            }
          >
            Use a model on this PC
          </ActionButton>
        )}
      </div>
    </div>
  )
}
