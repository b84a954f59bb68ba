import { useRef, useState } from 'react'

/**
 * What a field shows that saves with every key: the typed text while it has the focus, the stored one
 * afterwards and when a save has failed.
 */
export function useTyped(stored: string, save: (text: string) => Promise<boolean>) {
  const [typed, setTyped] = useState<string | null>(null)
  const hasFocus = useRef(false)
  const saving = useRef<Promise<boolean>>(undefined)

  async function settle(): Promise<void> {
    const last = saving.current
    const isSaved = await last
    // Something newer was typed meanwhile.
    if (last !== saving.current) return
    if (!hasFocus.current || isSaved === false) setTyped(null)
  }

  return {
    value: typed ?? stored,
    onFocus() {
      hasFocus.current = true
    },
    onChange({ target }: { target: { value: string } }) {
      setTyped(target.value)
      saving.current = save(target.value)
      void settle()
    },
    onBlur() {
      hasFocus.current = false
      void settle()
    },
  }
}
