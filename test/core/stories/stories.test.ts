import { expect, test } from 'vitest'
import { cutOf, type Story, scenesMade } from '../../../common/stories/story.ts'
import { buildStorySrt } from '../../../common/stories/texts.ts'
import { savePrivateUpload, saveUpload } from '../../../core/uploads/uploads.ts'
import { startProcess } from '../../core-process.ts'
import { clip, PC_NAME, withMediaPc } from '../../fakes/media-pc.ts'
import { giveVoice, withVoiceService } from '../../fakes/voice.ts'
import { ANN, BOB, withFrontEnd } from '../../fakes/web-front-end.ts'
import { freshFolder, start } from '../../start.ts'
import { filmSet, PICTURES, script, statuses, storyWhen } from './film-set.ts'

test('killed half way, it orders only its missing scenes', async () => {
  const dir = await freshFolder()
  const bench = await start({ dir })
  const pc = await withMediaPc(bench)
  const voice = withVoiceService(pc)
  await giveVoice(bench, [14])
  bench.model.answer = script(PICTURES)
  await bench.quit()
  pc.onJob = (job) => {
    if (job.order.prompt.includes('kite')) job.status = 'queued'
    if (job.order.prompt.includes('string')) job.status = 'failed'
  }
  await using first = await startProcess(dir)
  const { id } = await first.post('/api/story', { topic: 'A kite', targetSeconds: 30, voice: 'silent' })
  const halfWay = await storyWhen(
    first,
    id,
    (story) => `${statuses(story)}` === 'done,making,making,failed,done',
  )
  expect(halfWay.line).toBe('making scenes: 2 of 5 done')
  await pc.job(4)
  await first.kill()

  pc.onJob = undefined
  await bench.launch()
  const story = await storyWhen(bench, id)
  const orders = pc.jobs.map(({ order }) => order)
  expect(
    orders
      .slice(5)
      .map(({ prompt }) => prompt)
      .sort(),
  ).toEqual(PICTURES.slice(1, 4).sort())
  for (const order of orders)
    expect(order).toMatchObject({ width: 992, height: 1744, seconds: 6, style: 'photoreal' })
  expect(story.line).toBe('finished: 5 of 5 scenes made')
  expect(story.scenes[0].fileId).toBe(halfWay.scenes[0].fileId)
  expect(buildStorySrt(story)).toContain('2\n00:00:06,000 --> 00:00:12,000\n')
  expect(bench.model.calls).toHaveLength(1)
  expect(voice.spoken).toEqual([])
})

test('make_story narrates the last answer, not the one that calls it, and its card is no answer', async () => {
  const { bench, pc, chatId, chat, jobs } = await filmSet()
  const voice = withVoiceService(pc)
  await giveVoice(bench, [14])
  bench.model.reply('Kites fly because the wind pushes them.')
  await bench.ask(chatId, 'Why do kites fly?')
  const call = { name: 'make_story', args: { from_chat: true, target_seconds: 30, captions: false } }
  bench.model.reply({ text: 'I will film that.', tools: [call] })
  bench.model.answer = ({ body }) =>
    body.tools ? 'On its way.' : `Here:\n\`\`\`json\n${script(PICTURES)}\n\`\`\``
  const answer = await bench.ask(chatId, 'Make that a video')

  const [{ id }] = (await bench.get('/api/stories')).stories
  expect(JSON.stringify(answer)).toContain(
    `Started story video \\"Kites fly because the wind pushes them.\\" (${id}) of about 30 seconds.`,
  )
  expect(JSON.stringify(answer)).toContain("narration in the owner's voice and no captions.")
  expect(chat().messages.at(-1)).toMatchObject({ source: 'story', parts: [{ type: 'story', storyId: id }] })
  expect((await bench.get('/api/state')).chats[0].preview).toBe('I will film that.')

  const { title, scenes, note } = await storyWhen(bench, id)
  expect([title, note]).toEqual(['The kite', ''])
  expect(voice.spoken.map(({ text }) => text).sort()).toEqual(scenes.map(({ narration }) => narration).sort())
  expect(
    [scenes[1].fileId, scenes[1].narrationFileId].map((file) => bench.app.store.fileMeta(file!)),
  ).toMatchObject([
    { name: `ai-story-${id}-scene-2.mp4`, ai: { model: 'LTX-2', pc: PC_NAME, via: 'Story Video' } },
    { name: `ai-story-${id}-scene-2.wav`, ai: { model: 'Chatterbox' } },
  ])
  expect(await jobs()).toMatchObject(Array(5).fill({ source: 'Story', status: 'done' }))
})

test('refused words reach no writer and no runner, whoever wrote them', async () => {
  const { bench, pc, begin, make } = await filmSet(['a windy hill', 'eine nackte Frau', 'a boy with a kite'])
  const voice = withVoiceService(pc)
  await giveVoice(bench, [14])
  await expect(begin({ topic: ' ', fromChat: true })).rejects.toThrow('Give a topic or use From this chat.')
  await expect(begin({ topic: 'una mujer desnuda', explicit: true })).rejects.toThrow("I didn't make that")
  expect(bench.model.calls).toEqual([])

  const { id, explicit } = await make({ explicit: true })
  const story = await bench.post(`/api/story/${id}/remake-scene`, { index: 1 })
  expect(explicit).toBe(false)
  expect(statuses(story)).toEqual(['done', 'blocked', 'done'])
  expect(story.scenes[1]).toMatchObject({ blockedRule: 'sexual', narrationStatus: 'silent' })
  expect([pc.jobs.length, voice.spoken.length]).toEqual([2, 2])
})

test('a source text is no way round the check, and one sentence does not cost a report its video', async () => {
  const { bench, begin, make } = await filmSet()
  const report = 'Mary Smith builds kites. '.repeat(25)
  for (const sourceText of ['una mujer desnuda', 'A girl. She is in a bathtub.', 'Naked women. '.repeat(50)])
    await expect(begin({ sourceText })).rejects.toThrow("I didn't make that")
  expect(bench.model.calls).toEqual([])

  const story = await make({ topic: '', sourceText: `Eine nackte Frau. ${report}`, voice: 'silent' })
  const read = JSON.stringify(bench.model.calls[0].body)
  expect([read.includes('Mary Smith'), `${read}${story.title}`.includes('nackte')]).toEqual([true, false])
  expect(story.note).toMatch(/^Some sentences of the text were left out/)
  expect((await make({ sourceText: report, voice: 'silent' })).note).toBe('')
})

test('without a script from any model, the source is one scene', async () => {
  const { bench, pc, make } = await filmSet()
  bench.model.answer = script(Array(10).fill('a hill'), 10)
  const story = await make({ topic: '', sourceText: 'The wind\nblows. '.repeat(100), voice: 'silent' })
  expect(story.title).toMatch(/^The wind blows\. .{40,44}…$/)
  expect(story.scenes).toMatchObject([{ status: 'done', narration: expect.not.stringContaining('cut]') }])
  expect(pc.jobs[0].order).toMatchObject({ width: 768, height: 1344, seconds: 10 })
  expect(story.note).toMatch(/^No model wrote a usable script/)
  const retry = bench.model.calls[1].body.messages
  expect(retry.at(-1).content).toContain("can't be used: the scenes total 100s, not about 30s")
})

test('a narration that its scene would cut off is asked for once more', async () => {
  const { bench, make } = await filmSet()
  const wordy = script(PICTURES.map((picture) => `${picture} ${'and on '.repeat(7)}`))
  bench.model.answer = ({ body }) => (body.messages.length > 1 ? script(PICTURES) : wordy)
  expect((await make()).scenes[0].narration).toBe('Now we see a windy hill.')
  expect(bench.model.calls[1].body.messages.at(-1).content).toMatch(
    /scene 1 has 2\d words for 6 seconds; at most 12/,
  )

  bench.model.answer = wordy
  expect((await make()).scenes).toHaveLength(PICTURES.length)
})

test('what is missing is said, the story ends all the same, and a remake mends it', async () => {
  const { bench, pc, make } = await filmSet(PICTURES.slice(0, 2))
  const remake = (id: string, index: number): Promise<Story> =>
    bench.post(`/api/story/${id}/remake-scene`, { index })
  expect((await make()).note).toMatch(/^The voice profile has under 5 seconds/)

  await giveVoice(bench, [14])
  bench.app.store.saveSettings({ voice: { url: pc.origin } })
  const silent = await make()
  expect(silent).toMatchObject({ status: 'done', note: expect.stringMatching(/^The voice service is off/) })
  expect(silent.scenes[0]).toMatchObject({
    status: 'done',
    error: expect.stringMatching(/^Voice service unavail/),
  })
  withVoiceService(pc)
  expect((await remake(silent.id, 0)).note).toBe(silent.note)
  expect(await remake(silent.id, 1)).toMatchObject({
    note: '',
    scenes: [{ error: null }, { narrationStatus: 'done' }],
  })

  pc.engines.flux.video = false
  const unmade = await make()
  expect([unmade.line, unmade.note, ...statuses(unmade)]).toEqual([
    'no scene could be made; its script is ready',
    `FLUX/LTX videos are unavailable on ${PC_NAME}.`,
    'unavailable',
    'unavailable',
  ])
  pc.engines.flux.video = true
  pc.onJob = (job) => (job.isLost = true)
  expect((await remake(unmade.id, 0)).scenes[0].error).toBe(`${PC_NAME} restarted and lost the job.`)

  await pc.close()
  expect((await make()).note).toMatch(
    /^The media PC .* is off .*, so scenes were not .* The voice service is off/,
  )
  for (const index of [1.5, -1, 2])
    await expect(remake(unmade.id, index)).rejects.toThrow(`Scene ${index} does not exist.`)
  await expect(remake('st_none', 0)).rejects.toThrow('No story st_none.')
})

test('while the media PC does not answer, scene and queue say so', async () => {
  const { bench, pc, begin } = await filmSet(PICTURES.slice(0, 1))
  pc.holds = true
  const { id } = await begin({ voice: 'silent' })
  const job = await pc.job(0)
  pc.onPaired(`GET /jobs/${job.id}`, (_, response) => void response.destroy())
  await storyWhen(bench, id, ({ scenes }) => !!scenes[0]?.error?.startsWith(`${PC_NAME} does not answer.`))
  expect(bench.app.mediaJobs!.snapshot().jobs[0]).toMatchObject({ status: 'queued', isSilent: true })

  job.status = 'done'
  pc.onPaired(`GET /jobs/${job.id}`, () => job)
  expect((await storyWhen(bench, id)).scenes[0]).toMatchObject({ status: 'done', error: null })
})

test('a remake that fails leaves the clip from before', async () => {
  const { bench, pc, make } = await filmSet(PICTURES.slice(0, 1))
  const { id, scenes } = await make({ voice: 'silent' })
  const remake = () => bench.post(`/api/story/${id}/remake-scene`, { index: 0 })
  const before = { status: 'done', fileId: scenes[0].fileId, error: expect.stringMatching(/before stays\.$/) }
  pc.onJob = (job) => (job.isLost = true)
  expect((await remake()).scenes).toMatchObject([before])
  await pc.close()
  expect((await remake()).scenes).toMatchObject([before])
})

test('beside a run, a remake ends nothing early, and only its own clip counts', async () => {
  const { bench, pc, begin } = await filmSet(PICTURES.slice(0, 2))
  pc.holds = true
  const { id } = await begin({ voice: 'silent' })
  await pc.job(1)
  const [old, other] = PICTURES.map((picture) => pc.jobs.find(({ order }) => order.prompt === picture)!)
  const remade = bench.post(`/api/story/${id}/remake-scene`, { index: 0 })
  ;(await pc.job(2)).status = 'done'
  expect((await remade).status).toBe('running')

  await bench.post(`/api/story/${id}/remake-scene`, { index: 1, wait: false })
  const newest = await pc.job(3)
  old.status = 'failed'
  other.status = 'done'
  const waiting = await storyWhen(
    bench,
    id,
    ({ scenes }) => scenes[0].narrationStatus === 'silent' && scenes[1].narrationStatus === 'silent',
  )
  expect([waiting.status, ...statuses(waiting)]).toEqual(['running', 'done', 'making'])
  newest.status = 'done'
  expect(scenesMade(await storyWhen(bench, id))).toBe(2)
})

test('the joined video outlasts a restart, but no remake', async () => {
  const { bench, make } = await filmSet(PICTURES.slice(0, 2))
  const story = await make({ voice: 'silent' })
  const { id: fileId } = await saveUpload(bench.app.store, 'story.webm', 'video/webm', await clip())
  const keep = () => bench.post(`/api/story/${story.id}/video`, { fileId, cut: cutOf(story) })
  await keep()
  await bench.restart()
  expect((await bench.get('/api/stories')).stories).toMatchObject([{ videoFileId: fileId }])
  expect(await bench.post(`/api/story/${story.id}/remake-scene`, { index: 0 })).toMatchObject({
    status: 'done',
    videoFileId: null,
  })
  await expect(keep()).rejects.toThrow('The scenes have changed')
})

test.for(['ends', 'is saved'])(
  'a private chat leaves no word and no clip on the disk until it %s',
  async (fate) => {
    const { bench, pc, chatId, make, onDisk } = await filmSet(PICTURES.slice(0, 2), { private: true })
    const { store } = bench.app
    withVoiceService(pc)
    await giveVoice(bench, [14])
    const story = await make()
    const { id: fileId } = await savePrivateUpload(store, 'story.webm', 'video/webm', await clip())
    await bench.post(`/api/story/${story.id}/video`, { fileId, cut: cutOf(story) })
    pc.holds = true
    const { id: unfinished } = await bench.post('/api/story', { topic: 'A kite', targetSeconds: 30, chatId })
    await pc.job(3)
    const traces = () => ['kite', 'avc1', 'ai-story'].flatMap(onDisk)
    expect([traces(), store.privateFiles.size]).toEqual([[], 5])

    if (fate === 'ends') {
      await bench.delete(`/api/chats/${chatId}`)
      await expect.poll(() => bench.app.mediaJobs?.active()).toBe(false)
      expect([traces(), store.privateFiles.size, (await bench.get('/api/stories')).stories]).toEqual([
        [],
        0,
        [],
      ])
      return
    }
    await bench.post(`/api/chats/${chatId}/save`)
    pc.holds = false
    await bench.restart()
    expect(scenesMade(await storyWhen(bench, unfinished))).toBe(2)
    for (const file of [fileId, story.scenes[0].fileId, story.scenes[1].narrationFileId])
      expect((await bench.fetch(`/api/files/${file}`)).status).toBe(200)
    expect(await storyWhen(bench, story.id)).toMatchObject({ videoFileId: fileId, private: false })
  },
)

test("a member's story is made with the host's PC and voice, is theirs alone, and goes on after a restart", async () => {
  const { bench, pc, jobs } = await filmSet(PICTURES.slice(0, 2))
  const voice = withVoiceService(pc)
  await giveVoice(bench, [14])
  const front = await withFrontEnd(bench)
  pc.holds = true
  const { id } = await (await front.enter(ANN)).post('/api/story', { topic: 'A kite', targetSeconds: 30 })
  await pc.job(1)
  expect(await jobs()).toEqual([])

  pc.holds = false
  await bench.restart()
  await bench.app.syncWeb?.()
  const [ann, bob] = [await front.enter(ANN), await front.enter(BOB)]
  const story = await storyWhen(ann, id)
  expect([story.line, voice.spoken.length]).toEqual(['finished: 2 of 2 scenes made', 2])
  const file = `/api/files/${story.scenes[0].fileId}`
  expect([(await ann.fetch(file)).status, (await bob.fetch(file)).status]).toEqual([200, 404])

  const own = await storyWhen(bob, (await bob.post('/api/story', { topic: 'A kite', targetSeconds: 30 })).id)
  const borrowed = { fileId: story.scenes[0].fileId, cut: cutOf(own) }
  await expect(bob.post(`/api/story/${own.id}/video`, borrowed)).rejects.toThrow('Not found')
})
