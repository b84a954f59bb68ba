import { expect, test } from 'vitest'
import { type PresetKey, TONES } from '../../../common/writing.ts'
import { normalizePresets } from '../../../core/writing/prompt.ts'
import { parseRewrite } from '../../../core/writing/reply.ts'
import { configure } from '../../config.ts'
import { start } from '../../start.ts'
import { never, refuse } from '../research/script.ts'

const REWRITE = '/api/writing/rewrite'
const LOCAL = { provider: 'local', id: 'fake/small-free', server: 'fake' } as const

const versions = (...keys: string[]) =>
  JSON.stringify({ variants: keys.map((key) => ({ key, text: 'Two words' })) })

test.each([
  [[' Clearer', 'shorter', 'clearer', 'louder'], undefined, ['shorter', 'clearer']],
  ['grammar', ' ', ['grammar']],
  [{ key: 'warmer' }, undefined, ['warmer']],
  [{ presets: ['warmer'], custom: 'Rhyme' }, undefined, ['custom']],
  [['constructor'], undefined, TONES],
])('%j and the request %j ask for %j', (presets, custom, keys) => {
  expect(normalizePresets(presets, custom).keys).toEqual(keys)
})

test.each<[string, PresetKey[], string[] | string]>([
  [`Here:\n\`\`\`json\n${versions('clearer', 'Shorter ', 'warmer')}\n\`\`\``, TONES, TONES],
  ['{"variants": {"clearer": "A", "shorter": {"text": "B"}, "warmer": "C"}}', TONES, TONES],
  ['{"variants": [{"key": "grammar", "text": "Two lines,\nas they stand"}]}', TONES, ['grammar']],
  [versions('grammar'), TONES, ['grammar']],
  [versions('clearer', 'warmer', 'louder', 'shorter'), ['shorter', 'clearer'], ['shorter', 'clearer']],
  [versions('shorter'), ['shorter', 'clearer'], 'Missing variant "clearer".'],
  [versions('shorter', 'grammar', 'clearer'), TONES, 'Missing variant "warmer".'],
  [versions('shorter', 'warmer'), TONES, 'must return three variants'],
  [versions('shorter', 'shorter', 'warmer'), TONES, 'Duplicate variant "shorter".'],
  [versions('Grammar only'), ['grammar'], 'Unknown variant key "Grammar only".'],
  ['{"variants": [{"key": "shorter", "text": 5}]}', TONES, 'Variant "shorter" has no text.'],
  ['{"variants": ["Short"]}', TONES, 'A variant is not an object.'],
  ['null', TONES, 'did not return any variants'],
  ['Sorry.', TONES, 'did not return valid JSON'],
  ['```json\n```', TONES, 'returned an empty reply'],
])('the reply %j, asked for %j, gives %j', (reply, asked, outcome) => {
  const keys = () => parseRewrite(reply, asked).map(({ key }) => key)
  if (typeof outcome === 'string') expect(keys).toThrow(outcome)
  else expect(keys()).toEqual(outcome)
})

test('a text is polished with its project in mind, and its code blocks stay', async () => {
  await using bench = await start()
  const { id: projectId } = await bench.post('/api/projects', {
    name: 'P',
    instructions: 'Be brief.',
    knowledge: 'We sell tea.',
  })
  const text = 'Run\n```json\n{}\n```'
  bench.model.reply(
    JSON.stringify({ variants: [{ key: 'custom', text: ` ${text}\n`, note: 'n'.repeat(400) }] }),
  )
  expect(
    await bench.post(REWRITE, { selection: 'Do run it', presets: TONES, custom: 'As an order', projectId }),
  ).toEqual({
    variants: [{ key: 'custom', label: 'Custom', text, note: 'n'.repeat(300), words: 4 }],
    before: 3,
  })
  const [{ body }] = bench.model.calls
  expect(body.temperature).toBe(0.3)
  expect(body.messages[1].content).toMatch(
    /request: As an order\n\n.*:\nBe brief.\n\nWe sell tea.\n\n.*\n<<<\nDo run it\n>>>\n\nReturn exactly one variant/,
  )

  bench.model.reply(versions(...TONES))
  expect((await bench.post(REWRITE, { text: 'a'.repeat(20_000), projectId: 'p_gone' })).before).toBe(1)
  // Three versions of it need three times its room.
  expect(bench.model.calls[1].body.max_tokens).toBeGreaterThan(20_000)
  for (const [text, message] of [
    [' \n', 'Write something to polish first.'],
    [`${'a'.repeat(20_000)} `, 'That selection is too long to polish at once.'],
  ])
    await expect(bench.post(REWRITE, { text })).rejects.toMatchObject({ status: 400, message })
})

test.for([
  ['the router', true, ['stealth/crouton-alpha', LOCAL.id]],
  ['only a local model', false, [LOCAL.id]],
] as const)(
  'with %s each model is tried once, and the last failure is told',
  async ([, signedIn, models]) => {
    await using bench = await start({ signedIn, settings: { chatModel: LOCAL } })
    bench.model.answer = ({ body }) => (body.model === LOCAL.id ? 'Sorry.' : refuse())
    await expect(bench.post(REWRITE, { text: 'Hello' })).rejects.toMatchObject({
      status: 500,
      message: 'The writing model did not return valid JSON.',
    })
    expect(bench.model.calls.map(({ body }) => body.model)).toEqual(models)

    configure({ polishCall: 20 })
    bench.model.answer = never
    await expect(bench.post(REWRITE, { text: 'Hello' })).rejects.toThrow('did not answer in time')
  },
)
