import { GraduationCap } from 'lucide-react'
import { useEffect, useState } from 'react'
import { MINUTE } from '../../../common/time.ts'
import { dueConcepts, isEnded, type TutorTrack } from '../../../common/tutor.ts'
import { useAppStore } from '../../store/store.ts'
import { useNow } from '../widgets/hooks.ts'
import { toastFailure } from '../widgets/toast-failure.ts'

const SHOWN = 5

/** The tracks in the sidebar, and what is due for review. */
export function TutorReview() {
  const hasTracks = useAppStore((state) => state.tutorTracks.length > 0)
  return hasTracks && <Tracks />
}

function Tracks() {
  const tracks = useAppStore((state) => state.tutorTracks)
  const due = useAppStore((state) => state.tutorDue)
  const [isExpanded, setExpanded] = useState(false)
  const [showsAll, showAll] = useState(false)
  // What goes on stands first, and of it what was learned last.
  const listed = tracks.toSorted(
    (a, b) => Number(isEnded(a)) - Number(isEnded(b)) || b.updatedAt - a.updatedAt,
  )
  const current = listed.filter((track) => !isEnded(track)).slice(0, SHOWN)

  // Reviews come due while the window stays open for days.
  const hasComeDue = dueConcepts(tracks, useNow(true, MINUTE)).length > due.length
  useEffect(() => {
    if (hasComeDue) void useAppStore.getState().refreshTutor()
  }, [hasComeDue])

  const names = due.slice(0, SHOWN).map(({ trackTitle, concept }) => `${trackTitle}: ${concept.name}`)
  return (
    <section aria-label="Tutor review">
      <h2>
        Tutor{due.length > 0 && ` · Due today (${due.length})`}
        <button
          type="button"
          className="chip -me-1.5 ms-auto"
          aria-label="Toggle tutor due list"
          aria-expanded={isExpanded}
          onClick={() => setExpanded(!isExpanded)}
        >
          {isExpanded ? 'Hide' : 'Review'}
        </button>
      </h2>
      {isExpanded && (
        <p className="wrap-anywhere px-2 pb-1 note">{names.join(', ') || 'Nothing is due today.'}</p>
      )}
      {(showsAll ? listed : current).map((track) => (
        <TrackRow
          key={track.id}
          track={track}
          due={due.filter(({ trackId }) => trackId === track.id).length}
        />
      ))}
      {tracks.length > current.length && (
        <button type="button" className="link px-2 text-note" onClick={() => showAll(!showsAll)}>
          {showsAll ? 'Show fewer' : `All tracks (${tracks.length})`}
        </button>
      )}
    </section>
  )
}

function TrackRow({ track, due }: { track: TutorTrack; due: number }) {
  const resume = () => toastFailure(useAppStore.getState().resumeTutorTrack(track))
  return (
    <button type="button" className="row" aria-label={`Resume tutor track ${track.title}`} onClick={resume}>
      <GraduationCap />
      <span>{track.title}</span>
      {due > 0 && <small>Due {due}</small>}
      {isEnded(track) && <small>Ended</small>}
    </button>
  )
}
