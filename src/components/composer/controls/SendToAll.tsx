import { useComposer } from '../state.ts'

/** Stands in the first pane of the split view, for both. */
export function SendToAll() {
  const { pane, sendToAll, onToggleSendToAll } = useComposer()
  if (pane !== 0 || !onToggleSendToAll) return null
  return (
    <label className="tool" title="Send to all: post this message to both panes at once">
      <input
        type="checkbox"
        checked={sendToAll}
        onChange={(event) => onToggleSendToAll(event.target.checked)}
      />
      Send to all
    </label>
  )
}
