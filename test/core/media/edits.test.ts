import { readFile } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { messageText } from '../../../common/chats/message-text.ts'
import { mediaPartOf } from '../../../common/media/messages.ts'
import { checkEditPrompt } from '../../../core/media/content-check.ts'
import { editMedia } from '../../../core/media/edits.ts'
import { saveUpload } from '../../../core/uploads/uploads.ts'
import { sendJson } from '../../fakes/http-server.ts'
import { photo } from '../../fakes/media-pc.ts'
import { studio } from './studio.ts'

const PROMPT = 'Turn the hill into a beach and keep the sun as it is'

async function editing() {
  const made = await studio()
  const source = await made.upload()
  const edit = (rest = {}) =>
    made.bench.post('/api/media/edit', {
      chatId: made.chatId,
      sourceFileId: source.id,
      instruction: 'a beach',
      ...rest,
    })
  return { ...made, source, edit }
}

test('an edit gives its variations, shows once in the queue, and leaves the source alone', async () => {
  const { bench, pc, chatId, source, edit, reply, upload } = await editing()
  const { store } = bench.app
  const before = await readFile(store.filePath(source.id))
  bench.model.reply('A shore with palms, as the person asked', PROMPT)
  pc.holds = true
  pc.report = () => ({ items: [{ source: 'brennic', jobId: 'j0', kind: 'photo', status: 'running' }] })
  const edited = edit({
    keep: 'the sun',
    strength: 'strong',
    aspect: 'landscape',
    maskFileId: (await upload()).id,
  })
  const job = await pc.job(0)
  await expect
    .poll(() => bench.get('/api/media/queue'))
    .toMatchObject({ jobs: [{ source: 'Edit', status: 'running', runnerId: 'j0' }], queue: { others: [] } })
  job.status = 'done'

  const { files, fileIds, messageId } = await edited
  expect(job.order).toMatchObject({ prompt: PROMPT, width: 1344, height: 752, strength: 0.75, variations: 4 })
  expect([job.order.source?.data_b64, job.order.mask?.name]).toEqual([
    before.toString('base64'),
    'holiday.jpg',
  ])
  expect(files[3]).toMatchObject({ name: 'ai-a beach (FLUX.2 edit 4).jpg', ai: { parentFileId: source.id } })
  const made = await reply(/^Made by AI/)
  expect(mediaPartOf(made)?.variations).toEqual(files)
  expect(messageText(made)).toContain(
    'on Atelier: 4 edited versions. Prompt written by Crouton prompt writer. Your words: "a beach" Keep: "the sun". It\'s',
  )
  await bench.event('media.edit', ({ status }) => status === 'done')
  expect([store.fileMeta(source.id), await readFile(store.filePath(source.id))]).toEqual([source, before])

  pc.holds = false
  const again = await bench.post('/api/media/edit/retry', { chatId, messageId })
  expect(again).toMatchObject({ parentFileId: source.id, prompt: PROMPT, by: 'Crouton prompt writer' })
  expect(pc.jobs[1].order.mask).toBeUndefined()

  const args = { source_file_id: fileIds[1], instruction: 'make a sunset', variations: 0.5 }
  bench.model.reply({ tools: [{ name: 'edit_image', args }] }, ...Array(8).fill('Too short'))
  const { parts } = await bench.ask(chatId, 'The second one at sunset')
  const text = parts.find((part) => part.type === 'tool')?.result
  expect(mediaPartOf(await reply(/1 edited version\./))?.parentFileId).toBe(fileIds[1])
  expect(text).toMatch(`(parent ${fileIds[1]}, original untouched)`)
  expect(text).toMatch(
    /^Edited the image: 1 variation saved.*Prompt: Edit the source image\. Change: sunset\./,
  )
})

test('a model that names no picture learns which there are, and the person reads no refusal', async () => {
  const { bench, chat, chatId, source } = await editing()
  const call = { name: 'edit_image', args: { instruction: 'make it brighter', source_file_id: 'the photo' } }
  bench.model.reply({ tools: [call] }, 'Which one?')
  const { parts } = await bench.ask(chatId, 'Brighter, please', { attachmentIds: [source.id] })
  expect(parts[0]).toMatchObject({ result: expect.stringContaining(`- ${source.id} "holiday.jpg"`) })
  expect(chat().messages).toHaveLength(2)
})

test('a refusal is posted, and nothing is started', async () => {
  const { bench, pc, chat, chatId, source, edit, jobs } = await editing()
  const { store } = bench.app
  const text = await saveUpload(store, 'a.txt', 'text/plain', Buffer.from('words'))
  const broken = await saveUpload(store, 'a.jpg', 'image/jpeg', Buffer.from('words'))
  const refused = [
    [{ sourceFileId: text.id }, 'source'],
    [{ sourceFileId: '../settings' }, 'source'],
    [{ sourceFileId: broken.id }, 'source'],
    [{ maskFileId: text.id }, 'source'],
    [{ instruction: 'ab' }, 'short'],
    [{ instruction: 'into a bathtub', keep: 'the girl' }, 'minor'],
    [{ instruction: 'put her in a bikini' }, 'sexual'],
  ] as const
  for (const [change, rule] of refused) {
    const outcome = await edit(change)
    expect(outcome).toMatchObject({ ok: false, rule, message: messageText(chat().messages.at(-1)) })
  }
  const request = { chatId, sourceFileId: source.id, instruction: 'a beach' }
  const preset = { prompt: 'Everybody naked on a beach', by: 'somebody' }
  expect(await editMedia(bench.app, { ...request, preset })).toMatchObject({ rule: 'sexual' })
  store.saveFileMeta({ ...source, owner: 'ann' })
  expect(await editMedia(bench.app, { ...request, owner: 'bob' })).toMatchObject({ rule: 'owner' })
  pc.comfy = false
  expect(await edit()).toMatchObject({ rule: 'unavailable', message: "ComfyUI isn't running on Atelier." })
  expect([pc.jobs, bench.model.calls, await jobs()]).toEqual([[], [], []])
})

test('swimwear is refused in an edit in every language, the sea and the month of May are not', () => {
  const worn = [
    'in a swimsuit',
    'con traje de baño',
    'en maillot de bain',
    'im Badeanzug',
    'de maiô',
    'بملابس السباحة',
  ]
  const harmless = ['a swimming pool', 'le maillot jaune', 'am Badesee', 'em maio', 'في مايو']
  expect([...worn, ...harmless].filter((words) => !checkEditPrompt(words).ok)).toEqual(worn)
})

test('an older runner: variations come one by one, and one without edits says so', async () => {
  const { pc, edit, reply, jobs } = await editing()
  pc.onJob = ({ id }) => queueMicrotask(() => pc.on(`GET /jobs/${id}/files`, () => []))
  const withoutChat = await edit({ chatId: null, variations: 2.9, strength: 2 })
  expect([withoutChat.files.length, withoutChat.messageId]).toEqual([2, undefined])
  expect(pc.jobs[0].order.strength).toBe(0.95)

  // The second file is still being written at the first look, the third for good.
  let looks = 0
  pc.onJob = ({ id }) =>
    queueMicrotask(() =>
      pc
        .on(`GET /jobs/${id}/files`, () => [])
        .on(`GET /jobs/${id}/file`, async ({ query }, response) => {
          const index = Number(query.get('index'))
          const whole = await photo(64, 64, index)
          const isCut = index === 2 || (index === 1 && !looks++)
          response.writeHead(200, { 'content-type': 'image/jpeg' })
          response.end(isCut ? whole.subarray(0, 400) : whole)
        }),
    )
  expect((await edit({ variations: 3 })).files).toHaveLength(2)

  pc.on('POST /make/edit', (_, response) => sendJson(response, 404, {}))
  const { rule, message } = await edit()
  expect([rule, message]).toEqual(['error', messageText(await reply(/didn't work/))])
  expect(message).toMatch(/^The edited photo didn't work: The media PC does not support image editing yet/)
  expect(await jobs()).toMatchObject([{ status: 'failed' }, { status: 'done' }, { status: 'done' }])
})
