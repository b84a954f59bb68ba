import { expect, test } from 'vitest'
import { handleBargeIn, processVoiceTranscript, type VoiceState } from '../../../common/voice/conversation.ts'
import { encodeWavBase64 } from '../../../common/voice/sound.ts'
import { cleanTranscript, parseSpokenCommands } from '../../../common/voice/transcripts.ts'

test.each([
  ['um, uh so so we we go', 'So we go.'],
  ['the the the cat', 'The the cat.'],
  ['this is the theory , wait,what', 'This is the theory, wait, what.'],
  ['pi is 3.14, dial 5 5 1', 'Pi is 3.14, dial 5 5 1.'],
  ['use node.js now...', 'Use node.js now...'],
  ['the U.S. site https://a.example.Done', 'The U.S. site https://a.example. Done.'],
  ['umbrellas, he said, "stay."', 'Umbrellas, he said, "stay."'],
  ['run `a  a $& ,b`', 'Run `a  a $& ,b`.'],
  [' ', ''],
])('tidies %j', (spoken, tidy) => expect(cleanTranscript(spoken)).toBe(tidy))

test.each([
  ['Hello world. This is wrong, delete that.', false, 'Hello world.', null],
  ['Hello. This is wrong. Delete that. Goodbye.', false, 'Hello. Goodbye.', null],
  ['first new line second', false, 'first \n second', null],
  ['We renew lines and send items.', true, 'We renew lines and send items.', null],
  ['Looks good send it', false, 'Looks good send it', null],
  ['Looks good, send it.', true, 'Looks good.', 'send'],
  ['Looks good. Send it.', true, 'Looks good.', 'send'],
])('obeys %j, hands-free %s', (spoken, handsFree, text, action) =>
  expect(parseSpokenCommands(spoken, { handsFree })).toEqual({ text, action }),
)

test('a WAV file holds the mean of the samples, clamped', () => {
  const samples = Float32Array.of(0.25, 0.5, 0.75, -2, -2, -2, 1)
  const wav = Buffer.from(encodeWavBase64(samples, 48_000, 16_000), 'base64')
  const header =
    '52494646 28000000 57415645 666d7420 10000000 0100 0100 803e0000 007d0000 0200 1000 64617461 04000000'
  expect(wav.toString('hex')).toBe(`${header} ff3f 0180`.replaceAll(' ', ''))
})

test.each<[string, VoiceState, string]>([
  [' please stop ', 'listening', 'send please stop: thinking, sent'],
  ['Stop listening.', 'speaking', 'end: stopped, ended'],
  ['STOP!', 'thinking', 'stop: interrupted, stopped'],
  ['Stop.', 'listening', ': listening, ignored_stop'],
  ['Say that again?', 'listening', 'repeat: listening, repeat'],
  ['New chat', 'listening', 'new: listening, new_chat'],
  ['Send now.', 'listening', ': listening, listen'],
  ['...', 'listening', ': listening, listen'],
])('%j while %s', async (transcript, state, expected) => {
  const done: string[] = []
  const result = await processVoiceTranscript({
    transcript,
    state,
    send: (text) => done.push(`send ${text}`),
    stop: () => done.push('stop'),
    speakLast: () => done.push('repeat'),
    onEnd: () => done.push('end'),
    onNewChat: () => done.push('new'),
  })
  expect(`${done}: ${result.state}, ${result.action}`).toBe(expected)
})

test.each<[VoiceState, number, boolean]>([
  ['speaking', 0.25, false],
  ['speaking', 0.3, true],
  ['thinking', 1, false],
])('while %s, the level %d interrupts: %s', (state, level, interrupted) =>
  expect(handleBargeIn({ state, level }).interrupted).toBe(interrupted),
)
