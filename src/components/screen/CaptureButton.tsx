import { Scan } from 'lucide-react'
import type { FileMeta } from '../../../common/files.ts'
import { post } from '../../api/client.ts'
import { isLimitedWebUser } from '../../store/start.ts'
import { useAppStore } from '../../store/store.ts'
import { ToolButton } from '../composer/controls/ToolButton.tsx'
import { useComposer } from '../composer/state.ts'
import { Spinner } from '../widgets/marks.tsx'
import { useWork } from '../widgets/work.ts'

/** The button under the message box. */
export function CaptureButton() {
  const { chatId, isPrivate, addFiles, box } = useComposer()
  const { busy, run } = useWork()
  if (useAppStore((state) => isLimitedWebUser(state.web))) return null

  async function capture() {
    const body = { private: isPrivate, chatId }
    const { files } = await post<{ files: FileMeta[] }>('/api/screen/capture', body)
    addFiles(files)
    // Whoever has gone on to another chat finds the files when they come back.
    if (box.current) useAppStore.getState().openScreenViewer(files, chatId)
  }

  return (
    <ToolButton
      icon={busy ? Spinner : Scan}
      label="Capture screen"
      title="Capture screen and ask what is on it"
      disabled={!!busy}
      onClick={() => run('capture', capture)}
    >
      {busy && 'Capturing…'}
    </ToolButton>
  )
}
