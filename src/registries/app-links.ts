import { later } from '../slots/later.ts'
import { appsSections } from '../slots/settings.ts'

appsSections.add(
  100,
  later(() => import('../components/app-links/LinkedAppsSection.tsx'), 'LinkedAppsSection'),
)

appsSections.add(
  300,
  later(() => import('../components/app-links/OrgAppsSection.tsx'), 'OrgAppsSection'),
)
