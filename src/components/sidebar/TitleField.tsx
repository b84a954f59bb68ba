import { useLayoutEffect, useRef } from 'react'
import { textInput } from '../widgets/fields.tsx'

interface TitleFieldProps {
  text: string
  onChange(text: string): void
  /** The chat's row has come to another place: whoever writes there writes on, and nobody else is taken there. */
  isHalfWritten?: boolean
}

/** Where a chat's title is typed; it takes the focus with the old title selected. */
export function TitleField({ text, onChange, isHalfWritten = false }: TitleFieldProps) {
  const input = useRef<HTMLInputElement>(null)
  const wasHalfWritten = useRef(isHalfWritten)
  useLayoutEffect(() => {
    const field = input.current!
    if (wasHalfWritten.current && document.activeElement !== document.body) return
    field.focus()
    field.setSelectionRange(wasHalfWritten.current ? field.value.length : 0, field.value.length)
  }, [])
  return <input ref={input} {...textInput(text, onChange)} aria-label="Chat title" />
}
