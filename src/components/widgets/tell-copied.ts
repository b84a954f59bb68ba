import { useAppStore } from '../../store/store.ts'

/** Says in a toast whether something is on the clipboard now: "Prompt copied". */
export function tellCopied(label: string, isCopied: boolean): void {
  const { toast } = useAppStore.getState()
  if (isCopied) toast(`${label} copied`, 'ok')
  else toast(`Could not copy ${label.toLowerCase()}`, 'bad')
}
