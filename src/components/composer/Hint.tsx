import { useUiText } from '../../i18n/language.ts'
import { isLimitedWebUser } from '../../store/start.ts'
import { useAppStore } from '../../store/store.ts'
import { useComposer } from './state.ts'

const SEPARATOR = ' · '
const QUEUED = 'Messages you send now wait in line and go out when this answer finishes · Stop sends them now'

/** One line under the message box. A toast takes its place. */
export function Hint() {
  const { chatId, isAnswering } = useComposer()
  const isCovered = useAppStore((state) => !!state.ui.toast)
  const language = useAppStore((state) => chatId && state.paneChats[chatId]?.language)
  const usualLanguage = useAppStore((state) => state.settings?.replyLanguage ?? 'auto')
  const t = useUiText()
  const keys = useKeysHint()
  const hasOwnLanguage = language && language !== 'auto' && language !== usualLanguage
  const text = hasOwnLanguage ? `${t('repliesIn')} ${language}` : isAnswering ? QUEUED : keys
  return (
    <p dir="auto" className={`hint ${isCovered ? 'invisible' : ''}`} title={text}>
      {text.split(SEPARATOR).map((part, index) => (
        <span key={part}>{index ? SEPARATOR + part : part}</span>
      ))}
    </p>
  )
}

function useKeysHint(): string {
  const enterSends = useAppStore((state) => state.settings?.sendOnEnter !== false)
  const isLimited = useAppStore((state) => isLimitedWebUser(state.web))
  return [
    enterSends ? 'Enter sends · Shift+Enter new line' : 'Enter new line · The Send button sends',
    'Risky actions ask first',
    ...(isLimited ? [] : ['Web tools run on this PC']),
  ].join(SEPARATOR)
}
