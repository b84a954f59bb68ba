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
        onClick={() => picker.current!.click()}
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
