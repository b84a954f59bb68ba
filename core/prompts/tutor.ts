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

/** Turns the assistant into the tutor of one track. */
export function tutorPromptBlock(track: Partial<TutorTrack> | null): string {
  if (!track) return ''
  const concepts = (track.concepts ?? []).map(
    (concept) =>
      `- ${concept.name}: mastery ${masteryPercent(concept)}%${isDue(concept, Date.now()) ? ' (due now)' : ''}`,
  )
  return [
    '\n\n## Tutor mode (Socratic)',
    `Track: ${track.title || track.goal}`,
    `Goal: ${track.goal}`,
    `Level: ${track.level || 'auto'}`,
    `Deadline: ${track.deadline || 'none'}`,
    `Status: ${track.status || 'active'}`,
    'Concepts:',
    ...(concepts.length ? concepts : ['- (no concepts yet)']),
    `Lesson plan: ${track.lessonPlan?.join(' | ') || 'none yet'}`,
    'Rules:',
    ...RULES.map((rule) => `- ${rule}`),
  ].join('\n')
}
