import { AssistantStatusButton } from '../components/presence/AssistantStatusButton.tsx'
import { MessagePresenceOrb } from '../components/presence/orbs.tsx'
import { answerMarks } from '../slots/messages.ts'
import { topBar } from '../slots/top-bar.ts'

topBar.add(250, AssistantStatusButton)
answerMarks.add(100, MessagePresenceOrb)
