import { type ReactNode, useState } from 'react'
import { isEnded, LEVELS } from '../../../common/tutor.ts'
import { useShownChat } from '../../store/pane-hooks.ts'
import { useAppStore } from '../../store/store.ts'
import type { TrackWish } from '../../store/tutor.ts'
import { useComposer } from '../composer/state.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { inputClass, Select, textInput } from '../widgets/fields.tsx'
import { useMedia } from '../widgets/hooks.ts'
import { Spinner } from '../widgets/marks.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import { TutorMasteryCard } from './TutorMasteryCard.tsx'
import { TutorRequests } from './TutorRequests.tsx'
import './tutor.css'
import { upperFirst } from '../../../common/text.ts'

const NO_WISH: TrackWish = { goal: '', level: 'auto', deadline: '' }
const LEVEL_OPTIONS = LEVELS.map((value) => ({ value, label: upperFirst(value) }))
/** A window in which the whole card would leave the lesson no room, so that it begins folded. */
const IS_LOW = '(max-height: 840px)'

/** The panel in the message box that starts a track, and shows the one that teaches in this chat. */
export function TutorPanel() {
  const { chatId, box, setOptions } = useComposer()
  const tutorId = useShownChat(chatId, (chat) => chat.tutorId)
  const track = useAppStore((state) =>
    state.tutorTracks.find((track) => track.id === tutorId && !isEnded(track)),
  )
  const isLow = useMedia(IS_LOW)
  const [chosen, choose] = useState<boolean>()
  const isFolded = chosen ?? isLow
  function close() {
    setOptions({ tutorOpen: false })
    box.current?.focus()
  }
  return (
    <fieldset className="stack in-box tutor-panel" aria-label="Tutor">
      {!(track && isFolded) && <GoalForm>{!track && <TutorRequests />}</GoalForm>}
      {track ? (
        <TutorMasteryCard key={track.id} track={track} isFolded={isFolded} onFold={choose} onClose={close} />
      ) : (
        <p className="note">Set a goal and Start — the tutor will ask one question or hint at a time.</p>
      )}
    </fieldset>
  )
}

function GoalForm({ children }: { children: ReactNode }) {
  const { flags, setFlags, ensureChat, box } = useComposer()
  const { tutorWish: wish = NO_WISH, tutorPlanning } = flags
  const change = (fields: Partial<TrackWish>) => setFlags({ tutorWish: { ...wish, ...fields } })

  async function start() {
    if (tutorPlanning) return
    const { toast, startTutorTrack } = useAppStore.getState()
    const goal = wish.goal.trim()
    if (!goal) return toast('Type a tutor goal first', 'bad')
    setFlags({ tutorPlanning: true })
    // The chat comes first: by the time the plan is there, another one may be open.
    const hasStarted = await toastFailure(
      ensureChat().then((chatId) => startTutorTrack(chatId, { ...wish, goal })),
    )
    setFlags({ tutorPlanning: false })
    if (!hasStarted) return
    setFlags({ tutorWish: NO_WISH })
    toast('Tutor started — send a message to begin the lesson', 'ok')
    box.current?.focus()
  }

  return (
    <form className="actions gap-1.5 tutor-form" onSubmit={start}>
      <input
        className={`${inputClass} tutor-goal`}
        aria-label="Tutor goal"
        placeholder="Tutor goal, e.g. Learn fractions"
        value={wish.goal}
        onChange={({ target }) => change({ goal: target.value })}
      />
      <Select
        label="Tutor level"
        options={LEVEL_OPTIONS}
        value={wish.level}
        onChange={(level) => change({ level })}
      />
      <input
        {...textInput(wish.deadline, (text) => change({ deadline: text }))}
        type="date"
        // A year of four digits, as people type it.
        max="9999-12-31"
        aria-label="Tutor deadline"
        title="Tutor deadline"
      />
      <ActionButton type="submit" size="sm" aria-label="Start tutor track" aria-disabled={tutorPlanning}>
        {tutorPlanning && <Spinner />}
        {tutorPlanning ? 'Planning…' : 'Start'}
      </ActionButton>
      {children}
    </form>
  )
}
