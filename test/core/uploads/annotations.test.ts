import { readdir, readFile, writeFile } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { expectReport } from '../../log.ts'
import { type Bench, start } from '../../start.ts'

const NOTE = {
  type: 'note',
  page: 2,
  text: 'check this',
  points: [
    [0.1, 0.1],
    [0.3, 0.2],
  ],
}
const PEN = {
  type: 'pen',
  points: [
    [0, 0.125],
    [1, 0.5],
  ],
}
const CITED = "[page 2, note 0.1,0.1,0.3,0.2: 'check this']"

async function upload(bench: Bench, more = {}) {
  const { id } = await bench.upload('plan.txt', 'The plan', more)
  return { id, marks: `/api/files/${id}/annotations` }
}

/** The message with the file, as the model was last given it. */
const lastSent = (bench: Bench) => JSON.stringify(bench.model.calls.at(-1)?.body.messages[1])

test('marks are replaced whole, summed up, and follow their file to the model until they are cleared', async () => {
  await using bench = await start()
  const { id, marks } = await upload(bench)
  const exported = await bench.post(`/api/files/${id}/annotate-export`, { annotations: [NOTE, PEN] })
  expect(exported.summary).toBe(
    '# Annotation summary\n\n2 annotation(s) across 2 page(s)\n\n## Page 1 (1)\n\n- pen box 0.0,0.13,1.0,0.5\n\n' +
      '## Page 2 (1)\n\n- note box 0.1,0.1,0.3,0.2 — check this\n',
  )
  expect(await bench.event('file.annotated')).toEqual({ fileId: id, count: 2 })
  await expect(bench.post(marks, { annotations: [PEN, {}] })).rejects.toThrow('unknown annotation type')
  expect(await bench.post(`/api/files/${id}/annotate-export`)).toEqual(exported)
  await expect(bench.post('/api/files/f_none/annotations')).rejects.toThrow('Not found')

  expect(await bench.post(marks, { annotation: NOTE })).toMatchObject({ count: 1, fileId: id })
  const chat = await bench.post('/api/chats', { private: true })
  await bench.ask(chat.id, 'What did I mark?', { attachmentIds: [id] })
  expect(lastSent(bench)).toContain(CITED)

  await bench.post(marks)
  await bench.ask(chat.id, 'And now?')
  expect(lastSent(bench)).toContain('The plan')
  expect(lastSent(bench)).not.toContain('Annotations on')
})

test('marks on a private upload reach the disk only when its chat is saved', async () => {
  await using bench = await start()
  const { id, marks } = await upload(bench, { private: '1' })
  const saved = await bench.post(marks, { annotation: NOTE })
  const chat = await bench.post('/api/chats', { private: true })
  await bench.ask(chat.id, 'What did I mark?', { attachmentIds: [id] })
  expect(lastSent(bench)).toContain(CITED)
  expect(await readdir(bench.app.store.filesDir)).toEqual([])

  await bench.post(`/api/chats/${chat.id}/save`)
  await bench.restart()
  expect(await bench.get(marks)).toEqual(saved)
})

test('a stored mark that is none vanishes, and a damaged file is kept before it is replaced', async () => {
  expectReport(/is damaged/)
  await using bench = await start()
  const { id, marks } = await upload(bench)
  const { filesDir } = bench.app.store
  const path = `${filesDir}/${id}.annotations.json`
  await writeFile(path, JSON.stringify([{ ...PEN, type: 'circle' }, NOTE]))
  expect((await bench.get(marks)).annotations).toMatchObject([NOTE])

  await writeFile(path, '[{"type"')
  await bench.post(marks, { annotation: PEN })
  const aside = (await readdir(filesDir)).find((name) => name.includes('.broken-'))
  expect(await readFile(`${filesDir}/${aside}`, 'utf8')).toBe('[{"type"')
})
