import { Check } from 'lucide-react'
import { type CSSProperties, useState } from 'react'
import { api } from '../../api/client.ts'
import { IconButton } from '../widgets/buttons.tsx'
import { inputClass } from '../widgets/fields.tsx'
import { useEscape } from '../widgets/layers.ts'
import { telling } from '../widgets/telling.ts'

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
      void telling(api(`/api/chats/${id}`, { method: 'PATCH', body: { title: text.trim() } }))
  }
  return (
    <form
      className="chat-row"
      style={{ '--depth': depth } as CSSProperties}
      onSubmit={(event) => {
        event.preventDefault()
        save()
      }}
    >
      <input
        className={inputClass}
        aria-label="Chat title"
        autoFocus
        value={text}
        onChange={(event) => setText(event.target.value)}
        onFocus={(event) => event.target.select()}
      />
      <IconButton icon={Check} label="Save title" type="submit" />
    </form>
  )
}
