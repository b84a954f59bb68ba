import { GraduationCap } from 'lucide-react'
import type { ComposerState } from '../../slots/composer-state.ts'
import type { AppState } from '../../store/state.ts'
import { useAppStore } from '../../store/store.ts'
import { ToolButton } from '../composer/controls/ToolButton.tsx'
import { useComposer } from '../composer/state.ts'

export const isTutorOpen = ({ options, chatId }: ComposerState, { paneChats }: AppState): boolean =>
  options.tutorOpen ?? !!paneChats[chatId ?? '']?.tutorId

/** The button under the message box. */
export function TutorButton() {
  const composer = useComposer()
  const isOpen = useAppStore((state) => isTutorOpen(composer, state))
  return (
    <ToolButton
      icon={GraduationCap}
      label="Tutor"
      title="Tutor mode: Socratic lessons with mastery tracking"
      aria-pressed={isOpen}
      onClick={() => composer.setOptions({ tutorOpen: !isOpen })}
    />
  )
}
