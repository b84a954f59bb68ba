import { LibrariesSection } from '../components/knowledge/LibrariesSection.tsx'
import { LibraryNote } from '../components/knowledge/LibraryNote.tsx'
import { composerPanels } from '../slots/composer.ts'
import { later } from '../slots/later.ts'
import { answerNotes } from '../slots/messages.ts'
import { sidebarSections } from '../slots/sidebar.ts'

sidebarSections.add(1800, LibrariesSection)

composerPanels.belowBox.add(300, {
  isShown: (_, { libraries }) => libraries.length,
  view: later(() => import('../components/knowledge/LibrariesRow.tsx'), 'LibrariesRow'),
})

answerNotes.add(200, LibraryNote)
