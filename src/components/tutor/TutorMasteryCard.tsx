import { ChevronDown, ChevronRight } from 'lucide-react'
import { MINUTE } from '../../../common/time.ts'
import { isDue, masteryPercent, type TutorConcept, type TutorTrack } from '../../../common/tutor.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { useNow } from '../widgets/hooks.ts'
import { Badge, type BadgeTone } from '../widgets/marks.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import { TutorQuiz } from './TutorQuiz.tsx'

const STEPS_SHOWN = 8
/** From which mastery on a concept counts as learned. */
const LEARNED = 0.8
const SHAKY = 0.4

function standingOf(concept: TutorConcept, now: number): [state: string, tone: BadgeTone] {
  if (isDue(concept, now)) return ['due', 'warn']
  if (concept.mastery >= LEARNED) return ['learned', 'ok']
  return [concept.mastery >= SHAKY ? 'shaky' : 'new', 'accent']
}

interface CardProps {
  track: TutorTrack
  /** Only the heading and the quiz are shown. */
  isFolded: boolean
  onFold(isFolded: boolean): void
  onClose(): void
}

/** Where a track stands, with a quiz that moves it on. */
export function TutorMasteryCard({ track, isFolded, onFold, onClose }: CardProps) {
  const { title, status, level, deadline } = track
  return (
    <section className="stack tutor-card" aria-label={`Tutor: ${title}`}>
      <header className="actions gap-1.5">
        <h3>
          <button type="button" aria-expanded={!isFolded} onClick={() => onFold(!isFolded)}>
            Tutor: {title}
            {isFolded ? <ChevronRight className="flip" /> : <ChevronDown />}
          </button>
        </h3>
        <Badge>{status}</Badge>
        <Badge>{level}</Badge>
        {deadline && <span className="note">by {deadline}</span>}
        <ActionButton size="sm" variant="ghost" className="ms-auto" onClick={() => toastFailure(end(track))}>
          End track
        </ActionButton>
        <ActionButton size="sm" variant="ghost" onClick={onClose}>
          Close
        </ActionButton>
      </header>
      {!isFolded && <Progress track={track} />}
      <TutorQuiz track={track} />
    </section>
  )
}

async function end({ id, title }: TutorTrack): Promise<void> {
  const { setTrackEnded, offerUndo } = useAppStore.getState()
  await setTrackEnded(id, true)
  const run = () => setTrackEnded(id, false)
  offerUndo(`Ended "${title}". What you learned is kept.`, run, { kind: 'ok' })
}

function Progress({ track: { title, goal, concepts, lessonPlan, updatedAt } }: { track: TutorTrack }) {
  const now = Math.max(useNow(true, MINUTE), updatedAt)
  const due = concepts.filter((concept) => isDue(concept, now)).map(({ name }) => name)
  return (
    <>
      {goal !== title && <p>{goal}</p>}
      <fieldset className="actions gap-1.5 tutor-mastery" aria-label="Mastery">
        {concepts.map((concept) => {
          const [state, tone] = standingOf(concept, now)
          return (
            <Badge key={concept.id} tone={tone}>
              {`${concept.name} · ${state} ${masteryPercent(concept)}%`}
            </Badge>
          )
        })}
        {!concepts.length && <p className="text-muted">No concepts yet — quiz to build them.</p>}
      </fieldset>
      <p className="note">{`Due today (${due.length})${due.length ? `: ${due.join(', ')}` : ''}`}</p>
      {lessonPlan.length > 0 && (
        <ol className="tutor-plan">
          {lessonPlan.slice(0, STEPS_SHOWN).map((step, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a step is known by its number
            <li key={index}>{step}</li>
          ))}
        </ol>
      )}
    </>
  )
}
