import { Trash2, Users } from 'lucide-react'
import type { Settings } from '../../../../common/settings.ts'
import { useUiText } from '../../../i18n/language.ts'
import { useIsMine } from '../../../store/owning.ts'
import { useAppStore } from '../../../store/store.ts'
import { ActionButton, IconButton } from '../../widgets/buttons.tsx'
import { Badge } from '../../widgets/marks.tsx'
import { toastFailure } from '../../widgets/toast-failure.ts'
import { SettingsSection } from '../SettingsSection.tsx'

export function RememberedFacts({ settings }: { settings: Settings }) {
  const facts = settings.memory.filter(useIsMine())
  const t = useUiText()
  const { setUi, changeMemory } = useAppStore.getState()
  return (
    <SettingsSection
      title={t('memory')}
      desc="Facts the assistant saved with the remember tool. They are included in every chat."
      right={
        <ActionButton
          variant="soft"
          size="sm"
          icon={Users}
          onClick={() => setUi({ settings: false, right: 'people' })}
        >
          Open People panel
        </ActionButton>
      }
    >
      {facts.length ? (
        <ul className="settings-list">
          {facts.map(({ id, text, status }) => (
            <li key={id}>
              <bdi>{text}</bdi>
              {/* No chat reads it. */}
              {status !== 'active' && <Badge tone="warn">{status}</Badge>}
              <IconButton
                icon={Trash2}
                size={16}
                label={`${t('forget')}: ${text}`}
                onClick={() => toastFailure(changeMemory(id, { action: 'delete' }))}
              />
            </li>
          ))}
        </ul>
      ) : (
        <p className="empty">Nothing saved. Say “remember that …” in a chat.</p>
      )}
    </SettingsSection>
  )
}
