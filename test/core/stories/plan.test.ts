import { expect, test } from 'vitest'
import type { StoryScene } from '../../../common/stories/story.ts'
import { buildStoryScript, buildStorySrt, captionLines } from '../../../common/stories/texts.ts'
import { validatePlan } from '../../../core/stories/plan.ts'

const scene = { heading: 'Up', narration: 'One', visual_prompt: 'a kite', seconds: 10 }
const times = (count: number, change = {}) => ({ scenes: Array(count).fill({ ...scene, ...change }) })

test.for<[unknown, string]>([
  [[scene], 'the reply was not a JSON object'],
  [{ scenes: [] }, 'the reply has no scenes'],
  [times(11, { heading: '' }), 'too many scenes (11); at most 10'],
  [{ scenes: [scene, null] }, 'scene 2 has no heading'],
  [times(2, { visual_prompt: ' ', seconds: 1 }), 'scene 1 has no visual_prompt'],
  [times(2, { seconds: 'long' }), 'scene 1 seconds must be 3 to 10'],
  [times(10), 'the scenes total 100s, not about 30s'],
  [times(2, { seconds: 6.5 }), 'the scenes total 13s, not about 30s'],
])('a plan is refused: %#', ([plan, reason]) => {
  expect(() => validatePlan(plan, 30)).toThrow(reason)
})

test('a short plan passes, tidied', () => {
  const plan = validatePlan(times(2, { heading: ' Up\n we go', seconds: '6.75' }), 30)
  expect(plan).toMatchObject({ title: 'Up we go', scenes: [{ seconds: 6.75 }, {}] })
})

test('captions follow the scenes of the video, or the script while there is none', () => {
  const srt = (...scenes: object[]) =>
    buildStorySrt({ scenes: scenes.map((own) => ({ ...scene, ...own }) as StoryScene) })
  expect(srt({ fileId: 'a', seconds: 6.9996 }, {}, { fileId: 'b', seconds: 0, narration: 'Three' })).toBe(
    '1\n00:00:00,000 --> 00:00:07,000\nOne\n\n2\n00:00:07,000 --> 00:00:12,000\nThree\n',
  )
  expect(srt({}, {})).toContain('2\n00:00:10,000 --> 00:00:20,000')
  expect(buildStoryScript({ title: '', scenes: [scene as StoryScene] })).toBe(
    '# Story video\n\n## Scene 1: Up\n\nNarration: One\n\nVisual: a kite\n\nDuration: 10s\n',
  )
})

test.for([
  [
    [30, 30],
    [30, 30],
  ],
  [
    [20, 21, 1],
    [42, 1],
  ],
  [
    [50, 2],
    [50, 2],
  ],
  [[], []],
])('words of %j letters fill their lines', ([words, lines]) => {
  const text = words.map((length) => 'a'.repeat(length)).join(' \n')
  expect(captionLines(text).map(({ length }) => length)).toEqual(lines)
})
