import { Clapperboard } from 'lucide-react'
import { isLimitedWebUser } from '../../store/start.ts'
import { useAppStore } from '../../store/store.ts'
import { ToolButton } from '../composer/controls/ToolButton.tsx'
import { useComposer } from '../composer/state.ts'

/** The button under the message box. */
export function StoryButton() {
  const { flags, setFlags } = useComposer()
  if (useAppStore((state) => isLimitedWebUser(state.web))) return null
  return (
    <ToolButton
      icon={Clapperboard}
      label="Story"
      title="Story video: turn an idea into a narrated multi-scene video"
      aria-pressed={!!flags.storyOpen}
      onClick={() => setFlags({ storyOpen: !flags.storyOpen })}
    />
  )
}
