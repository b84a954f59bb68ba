import { type ReactNode, useState } from 'react'
import type { PromptTemplate } from '../../../common/prompt-library/template.ts'
import { placeholderOf } from '../../../common/prompt-library/variables.ts'
import { countNoun } from '../../../common/text.ts'
import { useIsMine } from '../../store/owning.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton, type ButtonVariant } from '../widgets/buttons.tsx'
import { Badge } from '../widgets/marks.tsx'
import { SharingBadge } from '../widgets/SharingBadge.tsx'
import { MODE_LABELS } from './TemplateEditor.tsx'

const BODY_SHOWN = 300

interface TemplateCardProps {
  template: PromptTemplate
  onUse(): void
  onEdit(): void
  /** Gets a change that is under way, to tell of its failure. */
  onChange(change: Promise<void>): void
  children: ReactNode
}

export function TemplateCard({ template, onUse, onEdit, onChange, children }: TemplateCardProps) {
  const { id, title, shortcut, scope, starterMode, variables, uses, revision, tags, body, favorite, owner } =
    template
  const { saveTemplate, deleteTemplate } = useAppStore.getState()
  const isMine = useIsMine()(template)
  const me = useAppStore((state) => state.web?.user)
  const member = owner && owner !== me ? owner : undefined
  const [isAsking, setAsking] = useState(false)
  const star = () => onChange(saveTemplate({ favorite: !favorite }, id))
  const copy = () => onChange(saveTemplate({ title: `${title} copy`, body, tags, scope, starterMode }))

  const button = (word: string, verb: string, onClick: () => void, variant: ButtonVariant = 'ghost') => (
    <ActionButton size="sm" variant={variant} aria-label={`${verb} ${title}`} onClick={onClick}>
      {word}
    </ActionButton>
  )

  return (
    <article className="card prompt-library-card stack" aria-label={title}>
      <header>
        <h3 dir="auto">{title}</h3>
        {shortcut && <span className="text-muted">/{shortcut}</span>}
        <SharingBadge sharing={scope} />
        {member && <small>by {member}</small>}
        {starterMode !== 'chat' && <Badge>{MODE_LABELS[starterMode]}</Badge>}
        <small className="ms-auto">
          {countNoun(variables.length, 'variable')} · {uses} uses · v{revision}
        </small>
      </header>
      <p className="line-clamp-2" dir="auto">
        {body.slice(0, BODY_SHOWN)}
      </p>
      {tags.length + variables.length > 0 && (
        <small>{[...tags.map((tag) => `#${tag}`), ...variables.map(placeholderOf)].join(' ')}</small>
      )}
      <div className="actions">
        {button('Use', 'Use', onUse, 'default')}
        {isMine &&
          (favorite ? button('Starred', 'Unfavorite', star, 'soft') : button('Star', 'Favorite', star))}
        {isMine && button('Edit', 'Edit', onEdit)}
        {button('Copy', 'Duplicate', copy)}
        {isMine &&
          !isAsking &&
          button(
            'Delete',
            'Delete',
            () => (member ? setAsking(true) : onChange(deleteTemplate(id))),
            'danger',
          )}
      </div>
      {isAsking && (
        <div className="actions">
          <span className="w-full">Delete this template of {member}?</span>
          {button('Yes, delete', 'Yes, delete', () => onChange(deleteTemplate(id)), 'danger')}
          <ActionButton size="sm" autoFocus onClick={() => setAsking(false)}>
            Keep
          </ActionButton>
        </div>
      )}
      {children}
    </article>
  )
}
