import { ScheduleThis } from '../components/schedules/ScheduleThis.tsx'
import { choices } from '../slots/composer.ts'
import { later } from '../slots/later.ts'
import { panels } from '../slots/panels.ts'

panels.schedule = {
  view: later(() => import('../components/schedules/SchedulePanel.tsx'), 'SchedulePanel'),
  width: 720,
}

choices.add(2200, ScheduleThis)
