import { LayoutGrid } from 'lucide-react'
import { IconButton } from '../../widgets/buttons.tsx'
import { useIsMobile } from '../../widgets/hooks.ts'
import { Popover } from '../../widgets/Popover.tsx'
import { CloseMenu } from './BarButton.tsx'
import { ActiveAgents, Panels } from './Panels.tsx'
import { Tools } from './Tools.tsx'

/** The buttons of dialogs and panels. A narrow window has no room for them: there they stand in a menu. */
export function Buttons() {
  const buttons = (
    <>
      <Tools />
      <Panels />
    </>
  )
  if (!useIsMobile()) return buttons
  const opener = (
    <IconButton icon={LayoutGrid} label="More" className="ms-auto">
      <ActiveAgents />
    </IconButton>
  )
  return (
    <Popover label="Tools and panels" button={opener}>
      {(close) => <CloseMenu value={close}>{buttons}</CloseMenu>}
    </Popover>
  )
}
