import { expect, test } from 'vitest'
import { watchForTalking } from '../../../common/voice/talking-over.ts'

/** Levels in hundredths, as a browser's microphone gave them with its gain control on. */
const LOUD_REPLY =
  '3 11 6 16 3 1 10 10 8 11 3 2 1 6 14 7 1 8 8 4 3 13 2 4 2 17 3 11 3 10 4 1 9 7 2 8 5 14 2 1'
const SOFT_REPLY = '1 2 2 3 1 0 4 3 2 4 1 1 2 2 7 2 1 5 5 1 2 8 1 2 5 10 1 9 0 8 3 1 8 4 2 7 6 13 1 1 13 1'
const MAN_OVER_IT = '14 5 8 13 9 10 22 40 19 5 38 47 50 38 43 42 29 19 47 36 43 25 47'
const SOFT_VOICE = '3 1 9 5 1 9 2 2 6 2 2 4 1 6 4 1 3 2 11 11 5 2 0 0'
const HEADPHONES = '0 0 0 0 0 0 0 0 0 0 0 0'

test.each([
  ['a reply from loud speakers', LOUD_REPLY, false],
  ['a soft reply that the gain control turns up', SOFT_REPLY, false],
  ['a cough', `${HEADPHONES} 40 35 20 8 2 ${HEADPHONES}`, false],
  ['a man over the reply', `${SOFT_REPLY} ${MAN_OVER_IT}`, true],
  ['a soft voice, with headphones', `${HEADPHONES} ${SOFT_VOICE}`, true],
  ['a shout from the start', '30 30 30 30 30 30 30 30 30', true],
])('%s', (_, levels, isTalking) => {
  const watch = watchForTalking()
  expect(levels.split(' ').some((level) => watch({ level: Number(level) / 100, ms: 93 }))).toBe(isTalking)
})
