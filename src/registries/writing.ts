import { PolishButton } from '../components/writing/PolishButton.tsx'
import { composerPanels, controls } from '../slots/composer.ts'
import { later } from '../slots/later.ts'

controls.add(700, PolishButton)
composerPanels.belowBox.add(400, {
  view: later(() => import('../components/writing/WritingPolishPanel.tsx'), 'WritingPolishPanel'),
  isShown: ({ chatId }, { writing }) => writing.open && writing.chatId === chatId,
})
