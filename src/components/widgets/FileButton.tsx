import { type ComponentProps, useRef } from 'react'
import { ActionButton } from './buttons.tsx'

interface FileButtonProps extends Omit<ComponentProps<typeof ActionButton>, 'onClick' | 'size'> {
  accept?: string
  /** Several files may be chosen; `onFile` is called for each. */
  multiple?: boolean
  onFile(file: File): void
}

/** Opens the system's file chooser; the same file may be chosen twice. */
export function FileButton({ accept, multiple, onFile, ...button }: FileButtonProps) {
  const chooser = useRef<HTMLInputElement>(null)
  return (
    <>
      <ActionButton size="sm" {...button} onClick={() => chooser.current!.click()} />
      <input
        ref={chooser}
        type="file"
        hidden
        accept={accept}
        multiple={multiple}
        onChange={({ target }) => {
          const files = [...target.files!]
          target.value = ''
          for (const file of files) onFile(file)
        }}
      />
    </>
  )
}
