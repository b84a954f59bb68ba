import type { LucideIcon } from 'lucide-react'
import { type ComponentProps, createContext, useContext } from 'react'
import { dialogs } from '../../../slots/dialogs.ts'
import { canOpen } from '../../../slots/openable.ts'
import type { Ui } from '../../../store/screen.ts'
import { useAppStore } from '../../../store/store.ts'
import { IconButton } from '../../widgets/buttons.tsx'

interface BarButtonProps extends ComponentProps<'button'> {
  icon: LucideIcon
  /** Stands beside the icon where the window is very wide. */
  word: string
  /** The button's name and, without a `title`, its tooltip. */
  label: string
  /** What the button leads to is open. */
  active?: boolean
}

/** Closes the menu in which the buttons stand; null where they stand in the bar itself. */
export const CloseMenu = createContext<(() => void) | null>(null)

/** A button of the top bar. */
export function BarButton({ icon: Icon, word, label, active, children, ...rest }: BarButtonProps) {
  const closeMenu = useContext(CloseMenu)
  if (closeMenu)
    return (
      <button
        type="button"
        className="row"
        aria-label={label}
        aria-current={active || undefined}
        onClickCapture={closeMenu}
        {...rest}
      >
        <Icon />
        <span>{word}</span>
        {children}
      </button>
    )
  return (
    <IconButton icon={Icon} size={17} label={label} active={active} {...rest}>
      <span className="frame-word">{word}</span>
      {children}
    </IconButton>
  )
}

interface DialogButtonProps extends BarButtonProps {
  /** The name under which the dialog is registered. */
  dialog: string
  /** The flag that opens the dialog. */
  opens: Partial<Ui>
}

/** Shows while its dialog is there, for this person. */
export function DialogButton({ dialog, opens, ...rest }: DialogButtonProps) {
  const web = useAppStore((state) => state.web)
  const { setUi } = useAppStore.getState()
  return canOpen(dialogs[dialog], web) && <BarButton {...rest} onClick={() => setUi(opens)} />
}
