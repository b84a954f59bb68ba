import { DAY } from '../../common/time.ts'
import type { TutorConcept } from '../../common/tutor.ts'

/** A right answer adds this share of what is missing; a wrong one takes a fixed amount. */
const GAIN = 0.35
const LOSS = 0.25
/** From this mastery on, the next review comes after so many days. */
const REVIEWS = [
  { from: 0.8, days: 30 },
  { from: 0.6, days: 14 },
  { from: 0.4, days: 7 },
  { from: 0.2, days: 3 },
  { from: 0, days: 1 },
]

/** Counts one graded answer, and moves the next review out or closer. */
export function updateMastery(concept: TutorConcept, correct: boolean, now: number): void {
  const { mastery } = concept
  concept.mastery = correct ? mastery + GAIN * (1 - mastery) : Math.max(0, mastery - LOSS)
  concept.attempts++
  if (correct) concept.correct++
  concept.lastSeenAt = now
  concept.dueAt = now + REVIEWS.find(({ from }) => concept.mastery >= from)!.days * DAY
}
