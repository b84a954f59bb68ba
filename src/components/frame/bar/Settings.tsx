import { Settings } from 'lucide-react'
import { useUiLanguage, useUiText } from '../../../i18n/language.ts'
import { useAppStore } from '../../../store/store.ts'
import { IconButton } from '../../widgets/buttons.tsx'

export function LanguageTag() {
  const language = useUiLanguage()
  const t = useUiText()
  return (
    <span className="key" title={t('language')}>
      {language}
    </span>
  )
}

export function SettingsButton() {
  const drafts = useAppStore((state) => state.memory.counts.drafts)
  const { setUi } = useAppStore.getState()
  return (
    <IconButton
      icon={Settings}
      label={drafts ? `Settings, ${drafts} memory drafts pending approval` : 'Settings'}
      className="relative"
      onClick={() => setUi({ settings: true })}
    >
      {drafts > 0 && (
        <span className="frame-bubble" aria-hidden>
          {drafts}
        </span>
      )}
    </IconButton>
  )
}
