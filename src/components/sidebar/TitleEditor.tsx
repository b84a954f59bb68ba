import { Check } from 'lucide-react'
import type { CSSProperties } from 'react'
import { useAppStore } from '../../store/store.ts'
import { IconButton } from '../widgets/buttons.tsx'
import { useEscape } from '../widgets/layers.ts'
import { toastFailure } from '../widgets/toast-failure.ts'
import { TitleField } from './TitleField.tsx'

interface TitleEditorProps {
  id: string
  title: string
  /** The new one, so far. */
  text: string
  onChange(text: string): void
  depth: number
  onDone(): void
}

/** The row of a chat while its title is being written. */
export function TitleEditor({ id, title, text, onChange, depth, onDone }: TitleEditorProps) {
  useEscape(true, onDone)

  const save = () => {
    onDone()
    if (text.trim() && text !== title)
      void toastFailure(useAppStore.getState().organizeChat(id, { title: text.trim() }))
  }
  return (
    <form className="sidebar-row" style={{ '--depth': depth } as CSSProperties} onSubmit={() => save()}>
      <TitleField text={text} onChange={onChange} isHalfWritten={text !== title} />
      <IconButton icon={Check} label="Save title" type="submit" />
    </form>
  )
}
