import { AgentTaskBlock } from '../components/activity/AgentTaskBlock.tsx'
import { ContinueNote } from '../components/agents/ContinueNote.tsx'
import { later } from '../slots/later.ts'
import { answerNotes } from '../slots/messages.ts'
import { panels } from '../slots/panels.ts'
import { partViews } from '../slots/parts.ts'

panels.agents = { view: later(() => import('../components/agents/AgentsPanel.tsx'), 'AgentsPanel') }

partViews.user = AgentTaskBlock
answerNotes.add(700, ContinueNote)
