import type { Starter } from '../../../common/starters.ts'
import { factsLine } from '../../../common/text.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'

const TIPS = ['Start a swarm of 10 agents to', 'Fan out:', 'Run a tournament:', 'Run a focus group:']

interface OwnTemplatesProps {
  onChoose(starter: Starter): void
  onEdit(starter: Starter): void
  onInsert(text: string): void
}

export function OwnTemplates({ onChoose, onEdit, onInsert }: OwnTemplatesProps) {
  const own = useAppStore((state) => state.starters).filter(({ builtin }) => !builtin)
  if (!own.length) return null
  return (
    <section className="starters-own" aria-label="Your templates">
      <h2>Your templates</h2>
      {own.map((starter) => (
        <OwnRow key={starter.id} starter={starter} onChoose={onChoose} onEdit={onEdit} />
      ))}
      {/* biome-ignore lint/a11y/useSemanticElements: these are buttons, not fields */}
      <div className="starters-tips" role="group" aria-label="Agents and modes tips">
        {TIPS.map((tip) => (
          <button key={tip} type="button" className="chip" onClick={() => onInsert(`${tip} `)}>
            {tip}
          </button>
        ))}
      </div>
    </section>
  )
}

function OwnRow({ starter, onChoose, onEdit }: Omit<OwnTemplatesProps, 'onInsert'> & { starter: Starter }) {
  const { id, title, category, uses = 0, pinned } = starter
  const { pinStarter, deleteStarter } = useAppStore.getState()
  const actions = {
    [pinned ? 'Unpin' : 'Pin']: () => toastFailure(pinStarter(id, !pinned)),
    Edit: () => onEdit(starter),
    Delete: () => toastFailure(deleteStarter(id)),
  }
  return (
    <div className="starters-own-row">
      <button
        type="button"
        className="row"
        aria-label={`Use template: ${title}`}
        onClick={() => onChoose(starter)}
      >
        <span className="truncate">{title}</span>
        <small className="truncate">{factsLine(category, `used ${uses}`, pinned && 'pinned')}</small>
      </button>
      {Object.entries(actions).map(([verb, act], place) => (
        <ActionButton
          // biome-ignore lint/suspicious/noArrayIndexKey: "Pin" keeps the focus when it becomes "Unpin"
          key={place}
          size="sm"
          variant="ghost"
          aria-label={`${verb} ${title}`}
          onClick={act}
        >
          {verb}
        </ActionButton>
      ))}
    </div>
  )
}
