import { LogOut, Settings } from 'lucide-react'
import { useUiLanguage, useUiText } from '../../../i18n/language.ts'
import { useAppStore } from '../../../store/store.ts'
import { IconButton } from '../../widgets/buttons.tsx'
import { openSettings } from '../open-settings.ts'
import { dialogs } from '../registry/dialogs.ts'
import { canOpen } from '../registry/entry.ts'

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
  const web = useAppStore((state) => state.web)
  if (!canOpen(dialogs.settings, web)) return null
  return <IconButton icon={Settings} label="Settings" onClick={() => openSettings(useAppStore.getState())} />
}

/** Who is signed in, where people come in by the web. */
export function Person() {
  const web = useAppStore((state) => state.web)
  if (!web) return null
  return (
    <>
      <span className="word mx-2" title={`${web.user} · ${web.orgName}`}>
        <strong>{web.name}</strong> · {web.orgName}
      </span>
      <a className="icon-button" href="/auth/logout" aria-label="Sign out" title="Sign out">
        <LogOut className="flip" />
        <span className="word">Sign out</span>
      </a>
    </>
  )
}
