import { X } from 'lucide-react'
import { isActive } from '../../../common/agents/agent.ts'
import { post } from '../../api/client.ts'
import { canOpen } from '../../slots/openable.ts'
import { panels } from '../../slots/panels.ts'
import { statusRows } from '../../slots/runs.ts'
import { answerApproval } from '../../store/approvals.ts'
import { stopAnswer } from '../../store/regenerate.ts'
import { stopSpeaking } from '../../store/speech.ts'
import type { AppState } from '../../store/state.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton, IconButton } from '../widgets/buttons.tsx'
import { totalTokens, withCommas } from '../widgets/format.ts'
import { useNow } from '../widgets/hooks.ts'
import { useMisclickGuard } from '../widgets/misclicks.ts'
import { toastFailure } from '../widgets/toast-failure.ts'
import { formatElapsedWords, lastToolNowPhrase, type PresenceState } from './presence.ts'

/** In how many messages and agents the last step is looked for. */
const MESSAGES = 3
const AGENTS = 51

interface AssistantStatusPopoverProps {
  presence: PresenceState
  /** Since when the assistant has not been idle. */
  startedAt?: number
  onClose(): void
}

export function AssistantStatusPopover({ presence, startedAt, onClose }: AssistantStatusPopoverProps) {
  const now = useNow(true)
  const asked = useAppStore((state) => state.approvals.at(0))
  const dropMisclick = useMisclickGuard(asked?.id ?? '')
  // The rows follow the clock, not every streamed word.
  const state = useAppStore.getState()
  const open = (right: string) => () => {
    state.setUi({ right })
    onClose()
  }
  const rows = rowsOf(state, presence, now - (startedAt ?? now))
  return (
    <div className="presence-details">
      <header>
        <h2>{presence.sentence}</h2>
        <IconButton icon={X} label="Close assistant status" title="Close" onClick={onClose} />
      </header>
      <p className="sr-only">{presence.label}</p>
      <dl>
        {rows.map(([label, value]) => (
          <div key={label}>
            <dt>{label}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
      <div className="actions">
        <ActionButton size="sm" variant="danger" onClick={() => toastFailure(stop(useAppStore.getState()))}>
          Stop
        </ActionButton>
        <ActionButton size="sm" onClick={open('agents')}>
          Open agents
        </ActionButton>
        {canOpen(panels.browser, state.web) && (
          <ActionButton size="sm" onClick={open('browser')}>
            Open browser
          </ActionButton>
        )}
        {asked && (
          <ActionButton
            size="sm"
            variant="primary"
            onClickCapture={dropMisclick}
            onClick={() => toastFailure(answerApproval(asked.id, 'allow'))}
          >
            Approve {asked.tool}
          </ActionButton>
        )}
      </div>
    </div>
  )
}

function rowsOf(state: AppState, presence: PresenceState, elapsed: number) {
  const answers = state.chat?.messages.filter((message) => message.role === 'assistant') ?? []
  const rows: [label: string, value: string | number | undefined][] = [
    ['Elapsed', formatElapsedWords(elapsed)],
    ['Last step', lastStep(state) ?? '—'],
    ['Steps', answers.flatMap(({ parts }) => parts).filter(({ type }) => type === 'tool').length],
    ['Tokens in this chat', withCommas(answers.reduce((sum, { usage }) => sum + totalTokens(usage), 0))],
    ['Running agents', presence.runningAgents],
    ['Pending approvals', presence.pendingApprovals],
  ]
  for (const { label, value } of statusRows) rows.push([label, value(state)])
  return rows.filter(([, value]) => value !== undefined)
}

function lastStep({ chat, agents }: AppState): string | undefined {
  const answers = chat?.messages.slice(-MESSAGES).filter((message) => message.role === 'assistant') ?? []
  return [...answers.reverse(), ...agents.values().filter(isActive).take(AGENTS)]
    .map(({ parts }) => lastToolNowPhrase(parts))
    .find(Boolean)
}

/** What is being read aloud comes first: that is what the orb shows then. */
async function stop({ ui, chatId, agents, toast }: AppState): Promise<unknown> {
  if (ui.speaking) return stopSpeaking()
  if (chatId) return stopAnswer(chatId)
  const agent = agents.values().find(isActive)
  if (!agent) return toast('Nothing is running to stop')
  return post(`/api/${agent.swarmId ? `swarms/${agent.swarmId}` : `agents/${agent.id}`}/stop`)
}
