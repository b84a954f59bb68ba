import { closeQuickAsk, runQuickAskKey } from '../components/quick-ask/keys.ts'
import { QuickAskButton, QuickAskListener } from '../components/quick-ask/QuickAskButton.tsx'
import { controls } from '../slots/composer.ts'
import { dialogs } from '../slots/dialogs.ts'
import { windowKeys } from '../slots/keys.ts'
import { later } from '../slots/later.ts'
import { personalSections } from '../slots/settings.ts'
import { overlays, pages } from '../slots/window.ts'

const card = () => import('../components/quick-ask/QuickAsk.tsx')

pages.quickask = pages.quick = later(card, 'QuickAskPage')
dialogs.quickAsk = {
  isOpen: ({ quickAsk }) => quickAsk.open,
  close: closeQuickAsk,
  view: later(card, 'QuickAskDialog'),
}

controls.add(1700, QuickAskButton)
overlays.add(50, QuickAskListener)
windowKeys.add(150, runQuickAskKey)
personalSections.add(
  500,
  later(() => import('../components/quick-ask/QuickAskSettingsCard.tsx'), 'QuickAskSettingsCard'),
)
