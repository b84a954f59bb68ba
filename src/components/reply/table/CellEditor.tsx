import { useRef } from 'react'
import { useEscape } from '../../widgets/layers.ts'

interface CellEditorProps {
  text: string
  label: string
  onCommit(text: string): void
  /** Gets the cell when the keyboard should stay there. */
  onClose(cell: HTMLElement | null): void
}

/** Enter and leaving it commit, once; Escape leaves the cell as it was. */
export function CellEditor({ text, label, onCommit, onClose }: CellEditorProps) {
  const box = useRef<HTMLInputElement>(null)
  const isOver = useRef(false)
  const end = (isWanted: boolean, staysHere: boolean) => {
    if (isOver.current) return
    isOver.current = true
    if (isWanted) onCommit(box.current!.value)
    onClose(staysHere ? box.current!.closest('td') : null)
  }
  useEscape(true, () => end(false, true))
  return (
    <input
      ref={box}
      className="reply-cell-box"
      aria-label={label}
      defaultValue={text}
      autoFocus
      onFocus={(event) => event.target.select()}
      onBlur={() => end(true, false)}
      onKeyDown={(event) => {
        if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
        event.preventDefault() // it would press the button that gets the focus
        end(true, true)
      }}
    />
  )
}
