import { GetStartedChecklist } from '../components/onboarding/GetStartedChecklist.tsx'
import { SidebarChecklist } from '../components/onboarding/SidebarChecklist.tsx'
import { TourRestartCard } from '../components/onboarding/TourRestartCard.tsx'
import { bars } from '../slots/bars.ts'
import { settingsTop } from '../slots/settings.ts'
import { sidebarTop } from '../slots/sidebar.ts'

sidebarTop.add(100, SidebarChecklist)
bars.emptyChat.add(200, GetStartedChecklist)
settingsTop.add(100, TourRestartCard)
