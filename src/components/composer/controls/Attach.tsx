import { Paperclip } from 'lucide-react'
import { useRef } from 'react'
import { useUiText } from '../../../i18n/language.ts'
import { useComposer } from '../state.ts'
import { ToolButton } from './ToolButton.tsx'

export function Attach() {
  const { uploadFiles, box } = useComposer()
  const t = useUiText()
  const picker = useRef<HTMLInputElement>(null)
  return (
    <>
      <ToolButton
        icon={Paperclip}
        label="Attach files"
        title={t('attach')}
        onClick={({ detail: clicks }) => {
          // Whoever opens the picker with the mouse, and closes it without a file, types on there.
          if (clicks) box.current?.focus()
          picker.current!.click()
        }}
      />
      <input
        ref={picker}
        type="file"
        multiple
        hidden
        onChange={({ target }) => {
          void uploadFiles([...target.files!])
          box.current?.focus()
          // The same file may be chosen again.
          target.value = ''
        }}
      />
    </>
  )
}
