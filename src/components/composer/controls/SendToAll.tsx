import { useAppStore } from '../../../store/store.ts'
import { useComposer } from '../state.ts'

/** Stands in the first pane of the split view, for both. */
export function SendToAll() {
  const { paneIndex } = useComposer()
  const isOn = useAppStore((state) => state.sendToAll)
  const { setSendToAll } = useAppStore.getState()
  if (paneIndex !== 0) return null
  return (
    <label className="composer-tool" title="Send to all: post this message to both panes at once">
      <input type="checkbox" checked={isOn} onChange={(event) => setSendToAll(event.target.checked)} />
      Send to all
    </label>
  )
}
