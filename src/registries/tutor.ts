import { isTutorOpen, TutorButton } from '../components/tutor/TutorButton.tsx'
import { TutorReview } from '../components/tutor/TutorReview.tsx'
import { composerPanels, controls } from '../slots/composer.ts'
import { later } from '../slots/later.ts'
import { sidebarSections } from '../slots/sidebar.ts'

sidebarSections.add(1300, TutorReview)
controls.add(1300, TutorButton)
composerPanels.belowBox.add(500, {
  isShown: isTutorOpen,
  view: later(() => import('../components/tutor/TutorPanel.tsx'), 'TutorPanel'),
})
