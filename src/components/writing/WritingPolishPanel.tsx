import { useEffect, useRef } from 'react'
import { countNoun, excerpt } from '../../../common/text.ts'
import { countWords, DRAFT_UNCHANGED } from '../../../common/writing.ts'
import { useAppStore } from '../../store/store.ts'
import { useComposer } from '../composer/state.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { ErrorLine } from '../widgets/ErrorLine.tsx'
import { bringIntoView } from '../widgets/in-view.ts'
import { useEscape } from '../widgets/layers.ts'
import { Spinner } from '../widgets/marks.tsx'
import { PolishChoices } from './PolishChoices.tsx'
import { VariantCard } from './VariantCard.tsx'
import './writing.css'

const QUOTED = 120

const reassuring = (error: string) =>
  error.endsWith(DRAFT_UNCHANGED) ? error : `${error}${/[.!?]$/.test(error) ? '' : '.'} ${DRAFT_UNCHANGED}`

export function WritingPolishPanel() {
  const { box } = useComposer()
  const { busy, error, variants, selection, start } = useAppStore((state) => state.writing)
  const region = useRef<HTMLElement>(null)

  function reject(): void {
    useAppStore.getState().closeWriting()
    box.current?.focus()
  }
  useEscape(true, reject)

  useEffect(() => region.current!.focus(), [])
  // The button that has started a polish is disabled now, and would take the focus with it.
  useEffect(() => {
    if (busy) region.current!.focus()
  }, [busy])

  return (
    <section ref={region} className="writing-panel stack" aria-label="Writing assistant" tabIndex={-1}>
      <header>
        <h2>Polish draft</h2>
        <ActionButton
          size="sm"
          variant="ghost"
          aria-label="Reject and close writing assistant"
          onClick={reject}
        >
          Reject
        </ActionButton>
      </header>
      <p className="note">
        Selected {countNoun(countWords(selection), 'word')}: “<bdi>{excerpt(selection, 0, QUOTED)}</bdi>”
      </p>
      <PolishChoices key={`${start} ${selection}`} />
      {busy && (
        <p className="note" role="status">
          <Spinner /> Polishing draft…
        </p>
      )}
      <ErrorLine text={error && reassuring(error)} />
      {variants.length > 0 && (
        <fieldset
          // In a low window the versions arrive below the panel's edge.
          ref={bringIntoView}
          className="writing-variants"
          aria-label="Polished variants"
        >
          {variants.map((variant) => (
            <VariantCard key={variant.key} variant={variant} />
          ))}
        </fieldset>
      )}
    </section>
  )
}
