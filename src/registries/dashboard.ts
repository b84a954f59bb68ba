import { HomeDashboard } from '../components/dashboard/HomeDashboard.tsx'
import { bars } from '../slots/bars.ts'

bars.emptyChat.add(400, HomeDashboard)
