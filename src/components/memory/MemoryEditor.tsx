import { useEffect, useRef } from 'react'
import { ActionButton } from '../widgets/buttons.tsx'
import { textInput } from '../widgets/fields.tsx'
import { useKeptState } from '../widgets/kept-state.ts'

interface MemoryEditorProps {
  id: string
  /** The name of the text box. */
  label: string
  text: string
  isBusy: boolean
  /** Gives whether the text was saved; until then the editor stays, with what was typed. */
  onSave(text: string): Promise<boolean>
  onClose(): void
}

export function MemoryEditor({ id, label, text, isBusy, onSave, onClose }: MemoryEditorProps) {
  const [typed, setTyped, forget] = useKeptState(`memory ${id}`, text)
  const box = useRef<HTMLTextAreaElement>(null)
  useEffect(() => {
    const field = box.current!
    field.focus()
    field.setSelectionRange(field.value.length, field.value.length)
  }, [])

  async function save() {
    if (await onSave(typed.trim())) close()
  }

  function close(): void {
    forget()
    onClose()
  }

  return (
    <form className="stack" onSubmit={save}>
      <textarea ref={box} {...textInput(typed, setTyped)} rows={2} dir="auto" aria-label={label} />
      <div className="actions">
        <ActionButton type="submit" size="sm" variant="primary" disabled={!typed.trim() || isBusy}>
          Save edit
        </ActionButton>
        <ActionButton size="sm" variant="ghost" aria-label="Cancel edit" onClick={close}>
          Cancel
        </ActionButton>
      </div>
    </form>
  )
}
