import { useState } from 'react'
import { type Agent, isActive } from '../../../../common/agents/agent.ts'
import { nameOfLocal } from '../../../../common/models/local-models.ts'
import { countNoun, factsLine } from '../../../../common/text.ts'
import { formatTokens } from '../../../../common/tokens.ts'
import { post } from '../../../api/client.ts'
import { useAppStore } from '../../../store/store.ts'
import { notCompacted } from '../../widgets/not-compacted.ts'
import { useWork } from '../../widgets/work.ts'
import { useRunTime } from '../status.tsx'

/** The lines under an agent's name: what it has taken, and its checkpoints. */
export function AgentFacts({ agent }: { agent: Agent }) {
  const { id, name, model, usage, checkpoints = [] } = agent
  const [note, setNote] = useState('')
  const { busy, run } = useWork()
  const facts = factsLine(
    nameOfLocal(model.id),
    useRunTime(agent) || 'not started',
    usage && `${formatTokens(usage.prompt)} in / ${formatTokens(usage.completion)} out`,
    usage && countNoun(usage.steps ?? 0, 'step'),
  )

  async function compact(): Promise<void> {
    const { toast } = useAppStore.getState()
    const url = `/api/agents/${id}/compact`
    const reply = await post<{ compacted: boolean; reason?: string }>(url)
    setNote(reply.compacted ? 'Compacted' : notCompacted(reply.reason))
    if (reply.compacted) toast('Agent compacted', 'ok')
    else toast('Agent not compacted')
  }

  return (
    <p className="note agents-subline">
      {facts}
      <br />
      {countNoun(checkpoints.length, 'checkpoint')} ·{' '}
      <button
        type="button"
        className="link"
        aria-label={`Compact agent ${name}`}
        disabled={isActive(agent) || !!busy}
        onClick={() => run('compact', compact)}
      >
        {busy ? 'Compacting…' : 'Compact now'}
      </button>
      {note && ` · ${note}`}
    </p>
  )
}
