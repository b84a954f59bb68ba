import { useUiText } from '../../i18n/language.ts'
import { canOpen } from '../../slots/openable.ts'
import { settingsTabs } from '../../slots/settings.ts'
import { useAppStore } from '../../store/store.ts'
import { moveAmongRows } from '../widgets/arrow-keys.ts'
import { GuardedPlace } from '../widgets/Guard.tsx'
import { ModalDialog } from '../widgets/ModalDialog.tsx'
import './settings.css'

export function SettingsDialog() {
  const web = useAppStore((state) => state.web)
  const wanted = useAppStore((state) => state.ui.settingsTab)
  const { setUi } = useAppStore.getState()
  const t = useUiText()
  const tabs = settingsTabs.filter((tab) => canOpen(tab, web))
  const tab = tabs.find(({ id }) => id === wanted) ?? tabs[0]
  const isKnown = settingsTabs.some(({ id }) => id === wanted)
  return (
    <ModalDialog open wide title={t('settings')} onClose={() => setUi({ settings: false })}>
      <div className="settings">
        <nav aria-label="Settings sections" onKeyDown={moveAmongRows}>
          {tabs.map(({ id, label, icon: Icon }) => (
            <button
              key={id}
              type="button"
              className="row"
              aria-current={isKnown && id === tab.id}
              onClick={() => setUi({ settingsTab: id })}
            >
              <Icon />
              <span>{label}</span>
            </button>
          ))}
        </nav>
        <div className="settings-tab">
          <GuardedPlace key={tab.id} view={tab.view} />
        </div>
      </div>
    </ModalDialog>
  )
}
