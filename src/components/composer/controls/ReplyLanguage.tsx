import { errorText } from '../../../../common/text.ts'
import { useUiText } from '../../../i18n/language.ts'
import { useAppStore } from '../../../store/store.ts'
import { useComposer, useOwnChoice } from '../state.ts'
import { ToolSelect } from './ToolSelect.tsx'

const LANGUAGES = [
  { value: 'en', label: 'English' },
  { value: 'es', label: 'Español' },
  { value: 'fr', label: 'Français' },
  { value: 'de', label: 'Deutsch' },
  { value: 'pt-BR', label: 'Português' },
  { value: 'ar', label: 'العربية' },
  { value: 'he', label: 'עברית' },
]

/** The language in which this chat is answered. */
export function ReplyLanguage() {
  const { chatId } = useComposer()
  const saved = useAppStore((state) => (chatId && state.paneChats[chatId]?.language) || 'auto')
  const [language, setLanguage] = useOwnChoice(saved)
  const t = useUiText()

  async function choose(value: string): Promise<void> {
    setLanguage(value)
    const { ensureChat, currentModel, organizeChat, toast } = useAppStore.getState()
    try {
      const id = chatId ?? (await ensureChat(currentModel()))
      await organizeChat(id, { language: value === 'auto' ? null : value })
    } catch (error) {
      toast(errorText(error), 'bad')
    }
  }

  return (
    <ToolSelect
      label="Reply language for this chat"
      value={language}
      onChange={choose}
      options={[{ value: 'auto', label: `${t('replyLanguage')}: ${t('languageAuto')}` }, ...LANGUAGES]}
    />
  )
}
