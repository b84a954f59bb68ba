import { useAppStore } from '../../store/store.ts'

/** The one short message of the moment, in the place of the hint under the message box. */
export function ToastHost() {
  const toast = useAppStore((state) => state.ui.toast)
  return (
    <div role="status">
      {toast && (
        <p
          key={toast.at}
          className="frame-toast float"
          data-tone={toast.kind === 'info' ? undefined : toast.kind}
        >
          {toast.text}
        </p>
      )}
    </div>
  )
}
