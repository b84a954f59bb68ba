import { OutboxPanel } from '../components/outbox/OutboxPanel.tsx'
import { bars } from '../slots/bars.ts'

bars.notices.add(300, OutboxPanel)
