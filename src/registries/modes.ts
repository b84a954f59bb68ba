import { ModesButton } from '../components/modes/ModesButton.tsx'
import { modeItems } from '../components/modes/palette.ts'
import { paletteLists } from '../slots/commands.ts'
import { composerPanels, controls } from '../slots/composer.ts'
import { later } from '../slots/later.ts'

controls.add(900, ModesButton)
composerPanels.belowBox.add(600, {
  view: later(() => import('../components/modes/ModesPanel.tsx'), 'ModesPanel'),
  isShown: ({ flags }) => flags.modesOpen,
  hostOnly: true,
})
paletteLists.add(150, modeItems)
