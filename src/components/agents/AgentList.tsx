import { Bot, Eraser, Plus } from 'lucide-react'
import { useMemo } from 'react'
import { isWorking } from '../../../common/agents/agent.ts'
import { isDefaultModel } from '../../../common/models/default-model.ts'
import { useUiText } from '../../i18n/language.ts'
import { runStrips } from '../../slots/runs.ts'
import { agentModelIn } from '../../store/model-reach.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Empty } from '../widgets/Empty.tsx'
import { Entries } from '../widgets/Entries.tsx'
import { modelLabel } from '../widgets/format.ts'
import { Guard } from '../widgets/Guard.tsx'
import { useGrowing } from '../widgets/hooks.ts'
import { Badge, StatusDot } from '../widgets/marks.tsx'
import { PanelHeader } from '../widgets/SidePanel.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import { AgentCard } from './AgentCard.tsx'
import { AskToRemove } from './AskToRemove.tsx'
import { entriesOf } from './entries.ts'
import { SwarmCard } from './swarm/SwarmCard.tsx'

/** How many of hundreds of cards are drawn in one go. */
const AT_A_TIME = 20

export function AgentList() {
  const agents = useAppStore((state) => state.agents)
  const hasRuns = useAppStore((state) => runStrips.some(({ hasRuns }) => hasRuns?.(state)))
  const entries = useMemo(() => entriesOf(agents.values()), [agents])
  // Finished members of a swarm that still works are needed there.
  const hasFinished = entries.some(({ members }) => !members.some(isWorking))
  const drawn = AT_A_TIME * useGrowing(Math.ceil(entries.length / AT_A_TIME), 1)
  return (
    <div className="side">
      <ListHeader hasFinished={hasFinished} />
      <div className="side-scroll agents-body">
        <Entries of={runStrips.map(({ view }) => view)} />
        {!entries.length && !hasRuns && <NoAgents />}
        {entries.slice(0, drawn).map(({ id, isSwarm, members }) => (
          <Guard key={id} retryOn={members[0]}>
            {isSwarm ? <SwarmCard swarmId={id} members={members} /> : <AgentCard agent={members[0]} />}
          </Guard>
        ))}
      </div>
    </div>
  )
}

function ListHeader({ hasFinished }: { hasFinished: boolean }) {
  const t = useUiText()
  const active = useAppStore((state) => state.activeAgents)
  const clear = () => toastFailure(useAppStore.getState().clearFinished())
  return (
    <PanelHeader
      title={t('agents')}
      badge={
        active ? (
          <Badge tone="accent">
            <StatusDot tone="busy" pulse />
            {active} working
          </Badge>
        ) : (
          <Badge>idle</Badge>
        )
      }
      actions={
        <>
          {hasFinished && (
            <AskToRemove
              icon={Eraser}
              label="Clear finished agents"
              question="Remove all finished agents and their reports?"
              onRemove={clear}
            />
          )}
          <ActionButton
            size="sm"
            variant="soft"
            icon={Plus}
            onClick={() => useAppStore.getState().setUi({ newAgent: true })}
          >
            {t('newAgent')}
          </ActionButton>
        </>
      }
    />
  )
}

function NoAgents() {
  // The model is called as in the model picker, which stands on the same screen.
  const model = useAppStore((state) => {
    const chosen = agentModelIn(state)
    return `${modelLabel(chosen, state.models)}${isDefaultModel(chosen) ? ' (free)' : ''}`
  })
  return (
    <Empty icon={Bot} title="No agents yet">
      Ask the assistant to spawn agents, or start one with New. They run on {model} and you can watch every
      step here.
    </Empty>
  )
}
