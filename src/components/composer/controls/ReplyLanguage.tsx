import { useState } from 'react'
import { languageOptions, SUPPORTED_UI } from '../../../../common/languages.ts'
import { useUiText } from '../../../i18n/language.ts'
import { useAppStore } from '../../../store/store.ts'
import { toastFailure } from '../../widgets/toast-failure.ts'
import { useComposer } from '../state.ts'
import { ToolSelect } from './ToolSelect.tsx'

const LANGUAGES = languageOptions([...SUPPORTED_UI, 'he'])

/** The language in which this chat is answered. */
export function ReplyLanguage() {
  const { chatId, ensureChat } = useComposer()
  const saved = useAppStore((state) => (chatId && state.paneChats[chatId]?.language) || 'auto')
  const [beingSaved, setBeingSaved] = useState<string | null>(null)
  const t = useUiText()

  async function setReplyLanguage(value: string): Promise<void> {
    const { organizeChat } = useAppStore.getState()
    setBeingSaved(value)
    await toastFailure(
      ensureChat().then((id) => organizeChat(id, { language: value === 'auto' ? null : value })),
    )
    setBeingSaved(null)
  }

  return (
    <ToolSelect
      label="Reply language for this chat"
      value={beingSaved ?? saved}
      onChange={setReplyLanguage}
      options={[{ value: 'auto', label: `${t('replyLanguage')}: ${t('languageAuto')}` }, ...LANGUAGES]}
    />
  )
}
