import { readdir } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { DEFAULT_MODEL } from '../../../common/models/default-model.ts'
import { parseUnderstanding } from '../../../core/screen/understand.ts'
import { describeModel } from '../../fakes/model-server.ts'
import { type Bench, start } from '../../start.ts'
import { members } from '../playbooks/members.ts'
import { call, startWithHands } from '../tools/pc-hands.ts'
import { shot } from './shots.ts'

function show(bench: Bench, ...colours: string[]): void {
  bench.bridge.captureScreen = () => Promise.all(colours.map((colour, index) => shot(colour, 800 * index)))
}

const capture = (bench: Bench, body = {}) => bench.post('/api/screen/capture', body)

test('a capture waits for the person, and is not for members', async () => {
  await using bench = await start()
  show(bench, 'white')
  const refused = expect(capture(bench)).rejects.toMatchObject({ status: 403, message: 'Denied by the user' })
  const card = await bench.event('approval.request')
  expect(card).toMatchObject({ tool: 'screenshot_screen', risk: 'screen', agentName: 'Capture screen' })
  await bench.post(`/api/approvals/${card.id}`, { decision: 'deny' })
  await refused
  expect(await readdir(bench.app.store.filesDir)).toEqual([])

  // Where there is no screen, nobody is asked.
  bench.bridge.hasScreen = false
  await expect(capture(bench)).rejects.toThrow('Screen capture needs the desktop app.')
  expect(bench.app.approvals.list()).toEqual([])

  await using organisation = await members(bench)
  for (const route of ['capture', 'understand'])
    await expect(organisation.ann.post(`/api/screen/${route}`)).rejects.toThrow('only available on the host')
})

test('black displays are not saved, though a model is shown them; a private capture stays in memory', async () => {
  await using bench = await startWithHands()
  await expect(capture(bench)).rejects.toThrow('No screens were captured. Nothing was saved.')
  show(bench, 'black')
  await expect(capture(bench)).rejects.toThrow(/returned a black image.*Nothing was saved\.$/)

  show(bench, 'black', 'white')
  const [secret] = (await capture(bench, { private: true })).files
  expect((await bench.fetch(`/api/files/${secret.id}`)).ok).toBe(true)
  expect(await readdir(bench.app.store.filesDir)).toEqual([])

  const { files } = await capture(bench)
  expect(files).toMatchObject([
    { name: expect.stringMatching(/^screenshot-\d{4}(-\d\d){5}-\d{3}-screen1\.jpg$/) },
  ])
  await bench.event('screen.captured', (event) => event.files[0].id === files[0].id)

  expect(await call(bench, 'screenshot_screen', {})).toMatch(
    /^Captured 2 screen\(s\)\.\nScreen 1: .* The image is black: .*\nScreen 2: 800x400 at 800,0 \(image 800x400\)\.\n/,
  )
  expect(JSON.stringify(bench.model.calls.at(-1)!.body).match(/data:image/g)).toHaveLength(2)
})

test('a screenshot is described by a model that can see it', async () => {
  await using bench = await startWithHands()
  show(bench, 'white')
  const [{ id: fileId }] = (await capture(bench)).files
  const understand = (body: object) => bench.post('/api/screen/understand', body)
  await expect(understand({ fileId: '../settings' })).rejects.toMatchObject({ status: 404 })

  bench.model.answer = '{"summary":"Blank."}'
  const understanding = await understand({ id: fileId, prompt: ' Find controls ' })
  expect(understanding).toMatchObject({ summary: 'Blank.', items: [] })
  expect(bench.app.store.fileMeta(fileId)!.screenUnderstanding).toEqual(understanding)
  const { model, messages } = bench.model.calls[0].body
  expect(model).toBe('stealth/crouton-alpha')
  expect(messages[0].content).toMatchObject([
    { type: 'image_url' },
    { text: expect.stringMatching(/items list\.\nFocus on this: Find controls$/) },
  ])

  bench.app.store.setSecret('openrouterKey', '')
  const chatWith = (id: string) =>
    bench.put('/api/settings', { chatModel: { provider: 'local', server: 'fake', id } })
  await chatWith('fake/small-free')
  await expect(understand({ fileId })).rejects.toThrow('No model that can see pictures')
  await chatWith('fake/paid')
  await understand({ fileId, prompt: ' ' })
  expect(bench.model.calls.map(({ body }) => body.model)).toEqual([model, 'fake/paid'])
  expect(JSON.stringify(bench.model.calls[1].body)).not.toContain('Focus on this')

  // Without the default model its stand-in is blind, and a later fallback is not.
  bench.app.store.setSecret('openrouterKey', 'test-key')
  await bench.put('/api/settings', { chatModel: DEFAULT_MODEL })
  const blind = describeModel('nvidia/nemotron-3-ultra-550b-a55b:free', 'Blind', { inputs: ['text'] })
  bench.model.models = [blind, describeModel('openrouter/free', 'Free')]
  await bench.app.models.listOpenRouter(true)
  await understand({ fileId })
  expect(bench.model.calls[2].body.model).toBe('openrouter/free')
})

test.each([
  ['```JSON\n{"summary":"A mail."}\n```', { summary: 'A mail.', items: [] }],
  ['Sure! {"summary":7,"items":"none"} Anything else?', { summary: '', items: [] }],
  [' I see a mail. ', { summary: 'I see a mail.', items: [] }],
  ['42', { summary: '42', items: [] }],
  ['```json\n[{"label":"Send","x":10}]\n```', { summary: '', items: [] }],
  ['[1] is a mail.', { summary: '[1] is a mail.', items: [] }],
  ['A terminal shows {"ok": true}.', { summary: 'A terminal shows {"ok": true}.', items: [] }],
  [
    '{"items":[null,{"label":0},{"label":"Send","x":1200,"y":-5,"w":"x","h":10.5}]}',
    { summary: '', items: [{ label: 'Send', text: 'Send', x: 1000, y: 0, w: 0, h: 11 }] },
  ],
  [JSON.stringify({ items: [...Array(50).fill({}), { label: 'Too late' }] }), { summary: '', items: [] }],
])('answer %# is read as far as it can be', (answer, read) => {
  expect(parseUnderstanding(answer)).toEqual(read)
})
