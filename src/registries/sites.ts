import { SiteStepCard } from '../components/sites/SiteStepCard.tsx'
import { SitesButton } from '../components/sites/SitesButton.tsx'
import { composerPanels } from '../slots/composer.ts'
import { later } from '../slots/later.ts'
import { panels } from '../slots/panels.ts'
import { belowSteps } from '../slots/parts.ts'

panels.sites = {
  view: later(() => import('../components/sites/SitesPanel.tsx'), 'SitesPanel'),
  // Most pages take themselves to be on a phone below 768 pixels.
  width: 820,
}

composerPanels.aboveFrame.add(100, { view: SitesButton })
belowSteps.add(60, SiteStepCard)
