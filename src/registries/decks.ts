import { DeckButton } from '../components/decks/DeckButton.tsx'
import { DeckPartCard } from '../components/decks/DeckPartCard.tsx'
import { controls } from '../slots/composer.ts'
import { dialogs } from '../slots/dialogs.ts'
import { later } from '../slots/later.ts'
import { belowSteps } from '../slots/parts.ts'

dialogs.decks = {
  isOpen: ({ ui }) => !!ui.decks,
  close: (state) => state.setUi({ decks: false }),
  view: later(() => import('../components/decks/DeckStudio.tsx'), 'DeckStudio'),
}

controls.add(1400, DeckButton)
belowSteps.add(50, DeckPartCard)
