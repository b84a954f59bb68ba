import { dialogs } from '../../slots/dialogs.ts'
import { canOpen } from '../../slots/openable.ts'
import { useAppStore } from '../../store/store.ts'
import { Fault, Guard } from '../widgets/Guard.tsx'
import { ModalDialog } from '../widgets/ModalDialog.tsx'

export function OpenDialog({ name }: { name: string }) {
  const dialog = dialogs[name]!
  const isOpen = useAppStore(dialog.isOpen)
  const web = useAppStore((state) => state.web)
  if (!isOpen || !canOpen(dialog, web)) return null
  // A dialog draws its own surface, so the word of its failure needs one too.
  const fault = (
    <ModalDialog open title="Something went wrong" onClose={() => dialog.close(useAppStore.getState())}>
      <Fault />
    </ModalDialog>
  )
  return (
    <Guard fallback={fault}>
      <dialog.view />
    </Guard>
  )
}
