import { isDue, masteryPercent, type TutorTrack } from '../../common/tutor.ts'

const RULES = [
  'One guiding question or one hint per turn.',
  'Never give the final answer first; the first reply is a question or a hint.',
  'Hint before step, step before answer.',
  'Check understanding with short questions.',
  'Adapt to the mastery summary and the level.',
  'Start with the concepts that are due.',
  "Keep explanations short, and adapt them when the learner says 'simpler' or 'deeper'.",
]

type Track = Partial<TutorTrack> | null

const conceptLines = (track: Track) =>
  (track?.concepts ?? []).map(
    (concept) =>
      `- ${concept.name}: mastery ${masteryPercent(concept)}%${isDue(concept, Date.now()) ? ' (due now)' : ''}`,
  )

/** What changes with every graded answer, for a question. */
export function masteryBlock(track: Track): string {
  const concepts = conceptLines(track)
  return concepts.length ? `\n\n## Mastery\n${concepts.join('\n')}` : ''
}

/** Turns the assistant into the tutor of one track. */
export function tutorPromptBlock(track: Track, { hasMastery = true } = {}): string {
  if (!track) return ''
  const concepts = conceptLines(track)
  return [
    '\n\n## Tutor mode (Socratic)',
    `Track: ${track.title || track.goal}`,
    `Goal: ${track.goal}`,
    `Level: ${track.level || 'auto'}`,
    `Deadline: ${track.deadline || 'none'}`,
    `Status: ${track.status || 'active'}`,
    ...(hasMastery ? ['Concepts:', ...(concepts.length ? concepts : ['- (no concepts yet)'])] : []),
    `Lesson plan: ${track.lessonPlan?.join(' | ') || 'none yet'}`,
    'Rules:',
    ...RULES.map((rule) => `- ${rule}`),
  ].join('\n')
}
