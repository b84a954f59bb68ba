import { Wrench } from 'lucide-react'
import { useUiText } from '../../../i18n/language.ts'
import { useAppStore } from '../../../store/store.ts'
import { useShortcut } from '../../widgets/use-shortcut.ts'
import { useComposer } from '../state.ts'
import { ToolButton } from './ToolButton.tsx'

/** The local agent server brings its own tools. */
export function Tools() {
  const { chatId, options, setOptions } = useComposer()
  const provider = useAppStore((state) => state.currentModel(chatId)?.provider)
  const t = useUiText()
  const keys = useShortcut('toggle-tools')
  if (provider === 'hermes') return null
  const isOn = options.toolsOn !== false
  return (
    <ToolButton
      icon={Wrench}
      className="mx-1.5"
      aria-pressed={isOn}
      title={`Tools ${isOn ? 'on' : 'off'} (${keys})`}
      onClick={() => setOptions({ toolsOn: !isOn })}
    >
      {t(isOn ? 'toolsOn' : 'toolsOff')}
    </ToolButton>
  )
}
