import { Waypoints } from 'lucide-react'
import { useUiText } from '../../i18n/language.ts'
import { isLimitedWebUser } from '../../store/start.ts'
import { useAppStore } from '../../store/store.ts'
import { ToolButton } from '../composer/controls/ToolButton.tsx'
import { useComposer } from '../composer/state.ts'

/** The button under the message box. */
export function ModesButton() {
  const { flags, setFlags } = useComposer()
  const t = useUiText()
  if (useAppStore((state) => isLimitedWebUser(state.web))) return null
  return (
    <ToolButton
      icon={Waypoints}
      label={t('modes')}
      title="Modes (Ctrl/Cmd+K, then type a mode)"
      aria-pressed={!!flags.modesOpen}
      onClick={() => setFlags({ modesOpen: !flags.modesOpen })}
    />
  )
}
