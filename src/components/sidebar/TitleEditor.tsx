import { Check } from 'lucide-react'
import { type CSSProperties, useState } from 'react'
import { useAppStore } from '../../store/store.ts'
import { IconButton } from '../widgets/buttons.tsx'
import { useEscape } from '../widgets/layers.ts'
import { toastFailure } from '../widgets/toast-failure.ts'
import { TitleField } from './TitleField.tsx'

interface TitleEditorProps {
  id: string
  title: string
  depth: number
  onDone(): void
}

/** The row of a chat while its title is being written. */
export function TitleEditor({ id, title, depth, onDone }: TitleEditorProps) {
  const [text, setText] = useState(title)
  useEscape(true, onDone)

  const save = () => {
    onDone()
    if (text.trim() && text !== title)
      void toastFailure(useAppStore.getState().organizeChat(id, { title: text.trim() }))
  }
  return (
    <form
      className="sidebar-row"
      style={{ '--depth': depth } as CSSProperties}
      onSubmit={(event) => {
        event.preventDefault()
        save()
      }}
    >
      <TitleField text={text} onChange={setText} />
      <IconButton icon={Check} label="Save title" type="submit" />
    </form>
  )
}
