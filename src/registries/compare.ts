import { ComparedAnswers } from '../components/compare/ComparedAnswers.tsx'
import { CompareButton, compareHint, toEveryModel } from '../components/compare/controls.tsx'
import { bars } from '../slots/bars.ts'
import { composerPanels, controls, hints, waysOfSending } from '../slots/composer.ts'
import { later } from '../slots/later.ts'

controls.add(800, CompareButton)
bars.besideContext.add(200, ComparedAnswers)
hints.add(100, compareHint)
waysOfSending.add(200, toEveryModel)

composerPanels.aboveBox.add(200, {
  view: later(() => import('../components/compare/CompareRow.tsx'), 'CompareRow'),
  isShown: ({ options }) => options.compare,
})
composerPanels.belowFrame.add(100, {
  view: later(() => import('../components/compare/ComparePanel.tsx'), 'ComparePanel'),
  isShown: ({ options }) => options.compareId,
})
