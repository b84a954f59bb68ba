import { isDefaultModel } from '../../../../common/models/default-model.ts'
import { answeringModel } from '../../../store/model-reach.ts'
import { useAppStore } from '../../../store/store.ts'
import { PrivateChatBadge } from '../../chat/PrivateBar.tsx'
import { ModelPicker } from '../../models/ModelPicker.tsx'
import { useIsMobile } from '../../widgets/hooks.ts'
import { toastFailure } from '../../widgets/toast-failure.ts'

/** Which model answers in the open chat, or in the next new one. */
export function ChatModel() {
  const model = useAppStore((state) => answeringModel(state))
  // Without a key another model stands in for the default one, and which, the first status tells.
  const isUnsure = useAppStore(({ status, secrets }) => !status && !secrets.openrouterKey)
  const isPrivate = useAppStore((state) => state.chat?.private)
  const isNarrow = useIsMobile()
  const { setModel } = useAppStore.getState()
  return (
    <>
      <ModelPicker
        compact
        label="Chat model"
        value={model}
        onChange={(model) => toastFailure(setModel(model))}
      >
        {isUnsure && model && isDefaultModel(model) ? 'Model' : undefined}
      </ModelPicker>
      {isPrivate && !isNarrow && <PrivateChatBadge />}
    </>
  )
}
