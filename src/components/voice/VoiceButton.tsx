import { AudioLines } from 'lucide-react'
import { useEffect } from 'react'
import { useAppStore } from '../../store/store.ts'
import { ToolButton } from '../composer/controls/ToolButton.tsx'
import { useComposer } from '../composer/state.ts'
import { stop } from './conversation.ts'

/** How many of these buttons stand on the screen. */
let shown = 0

/** Opens the panel, and shows the conversation that goes on behind it. */
export function VoiceButton() {
  const { isFocused } = useComposer()
  const state = useAppStore(({ voice }) => voice.state)
  const isOpen = useAppStore(({ ui }) => isFocused && !!ui.voiceOpen)
  const isOn = isFocused && state !== 'idle' && state !== 'stopped'
  useEffect(() => {
    shown++
    return () => {
      shown--
      // Another chat's button takes its place in the same drawing. Without one nothing would show the microphone.
      queueMicrotask(() => !shown && useAppStore.getState().voice.active && stop())
    }
  }, [])
  return (
    <ToolButton
      icon={AudioLines}
      label="Voice conversation"
      title="Voice conversation"
      aria-haspopup="dialog"
      aria-expanded={isOpen}
      className={isOn ? 'text-accent' : ''}
      onClick={() => useAppStore.getState().setUi({ voiceOpen: true })}
    >
      {isOn && `Voice: ${state}`}
    </ToolButton>
  )
}
