import type { Settings } from '../../../../common/settings.ts'
import { useAppStore } from '../../../store/store.ts'
import { SwitchRow } from '../../widgets/fields.tsx'
import { SettingsSection } from '../SettingsSection.tsx'
import { changeSettings } from '../save.ts'

export function SpendingGuard({ settings }: { settings: Settings }) {
  const isShared = useAppStore((state) => state.status?.openrouter.shared)
  return (
    <SettingsSection title="Spending guard">
      <SwitchRow
        label="Allow paid OpenRouter models"
        description="Off = only $0 models can run (Divazud Adevo and other free models). Web search never uses OpenRouter's paid search."
        checked={settings.allowPaidModels}
        onChange={(allowPaidModels) => changeSettings({ allowPaidModels })}
      />
      {isShared && (
        <p>
          Your organization uses the shared key, so only free models run, whatever this is set to. Save your
          own OpenRouter key under Accounts to use paid models.
        </p>
      )}
    </SettingsSection>
  )
}
