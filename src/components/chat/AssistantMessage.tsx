import { LampDesk, Link, Monitor } from 'lucide-react'
import { memo, useCallback, useState } from 'react'
import type { ProviderName } from '../../../common/models/models.ts'
import { useAppStore } from '../../store/store.ts'
import { SourcesDrawer } from '../reply/SourcesDrawer.tsx'
import { citationsOf } from '../reply/sources.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { countNoun, modelLabel } from '../widgets/format.ts'
import { AnswerEnd } from './AnswerEnd.tsx'
import { AnswerFooter } from './AnswerFooter.tsx'
import { MessageParts } from './MessageParts.tsx'
import { Entries } from './registry/Entries.tsx'
import { type AnswerProps, answerMarks, answerNotes } from './registry/messages.ts'

/** What the assistant wrote and did, and what can be done with it. */
export const AssistantMessage = memo(function AssistantMessage(props: AnswerProps) {
  const { message, chatId, isLast } = props
  const { id, parts, status, sources, bookmark } = message
  const isLive = status === 'streaming'
  const [isDrawerOpen, setDrawerOpen] = useState(false)
  const [selected, select] = useState<number | null>(null)
  const openSource = useCallback((n: number | null) => {
    select(n)
    setDrawerOpen(true)
  }, [])
  const count = citationsOf(sources).length
  return (
    <div className="answer">
      <AnswerHeader {...props} />
      {isLive && !parts.length && (
        <p className="shimmer" role="status">
          Working…
        </p>
      )}
      <MessageParts
        parts={parts}
        live={isLive}
        chatId={chatId}
        msgId={id}
        isLast={isLast}
        citations={sources}
        onOpenSource={openSource}
        highlights={bookmark?.highlights}
      />
      <Entries of={answerNotes} {...props} />
      {count > 0 && (
        <ActionButton
          size="sm"
          className="justify-self-start"
          icon={Link}
          aria-label={`Show ${countNoun(count, 'source')}`}
          onClick={() => openSource(null)}
        >
          Sources ({count})
        </ActionButton>
      )}
      <SourcesDrawer
        open={isDrawerOpen}
        onClose={() => setDrawerOpen(false)}
        sources={sources}
        selectedN={selected}
        onSelect={select}
        chatId={chatId}
      />
      <AnswerEnd {...props} />
      {!isLive && <AnswerFooter {...props} />}
    </div>
  )
})

const PLACES: Partial<Record<ProviderName, string>> = { local: '· this PC', hermes: '· Hermes Agent' }

function AnswerHeader(props: AnswerProps) {
  const { model, status } = props.message
  const name = useAppStore((state) => modelLabel(model, state.models))
  const isLocal = model?.provider === 'local'
  const Icon = isLocal ? Monitor : LampDesk
  return (
    <header>
      <span
        className="avatar"
        data-tone={isLocal ? 'cyan' : 'accent'}
        data-busy={status === 'streaming' || undefined}
      >
        <Icon />
      </span>
      <span>
        {name} {PLACES[model?.provider]}
      </span>
      <Entries of={answerMarks} {...props} />
    </header>
  )
}
