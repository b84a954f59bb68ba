import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Agent } from '../../../common/agents/agent.ts'
import type { MessagePart } from '../../../common/chats/messages.ts'
import { start } from '../../start.ts'
import { homeWith } from '../file-index/home.ts'

test('an attached file that a model calls by its name reaches the tables, the reader and agents', async () => {
  await using bench = await start({ settings: { alwaysAllow: ['sheet_export'] } })
  const { id: fileId } = await bench.upload('sales.csv', 'City,Sum\nBonn,5')
  const { id } = await bench.post('/api/chats')
  const calls = [
    { name: 'sheet_profile', args: { file_id: 'sales.csv' } },
    { name: 'read_file', args: { path: 'sales.csv' } },
    { name: 'sheet_export', args: { file_id: 'sales.csv', filename: 'bonn.csv' } },
    { name: 'sheet_query', args: { file_id: 'bonn.csv' } },
    { name: 'spawn_agent', args: { name: 'Ada', task: 'Check it', attachment_ids: ['sales.csv'] } },
  ]
  bench.model.reply({ tools: calls }, 'Done.')
  const { parts } = await bench.ask(id, 'Check this', { attachmentIds: [fileId] })
  const [profile, text, , exported] = parts.flatMap((part) => (part.type === 'tool' ? part.result : []))
  expect(profile).toContain('Sheet "sales.csv": 1 rows')
  expect(text).toContain('Bonn,5')
  expect(exported).toContain('Query on "bonn.csv" matched 1 rows')
  const [agent]: Agent[] = bench.app.agents.agents.values().toArray()
  expect(agent.attachments).toMatchObject([{ id: fileId }])

  // Whoever is asked reads the name, whatever the model calls it.
  const question = (name: string, args: object) =>
    bench.app.tools.forMain().find((tool) => tool.name === name)!.summary!(args, { ...bench, chatId: id })
  expect(await question('browser_upload_file', { file_path: fileId })).toBe('Upload sales.csv')
  expect(await question('sheet_export', { file_id: fileId })).toContain('from sales.csv')
})

test('an attached file is found however its name is written', async () => {
  await using bench = await start()
  // As a Mac writes it.
  const { id: fileId } = await bench.upload('Übersicht.MD'.normalize('NFD'), 'Tea')
  const { id } = await bench.post('/api/chats')
  for (const path of ['Übersicht.MD', 'übersicht.md', 'Übersicht'])
    bench.model.reply({ tools: [{ name: 'read_file', args: { path } }] })
  bench.model.reply('Done.')
  const { parts } = await bench.ask(id, 'Read it', { attachmentIds: [fileId] })
  for (const part of parts.slice(0, 3)) expect(part).toMatchObject({ result: expect.stringContaining('Tea') })
})

test('a document made in a chat reaches the slides that are made of it, and agents', async () => {
  await using bench = await start({ settings: { alwaysAllow: ['make_document', 'edit_document'] } })
  const { id } = await bench.post('/api/chats')
  const call = async (name: string, args: Record<string, unknown>, ...more: string[]) => {
    bench.model.reply({ tools: [{ name, args }] }, ...more, 'Done.')
    const { parts } = await bench.ask(id, 'Go on')
    return parts.flatMap((part) => (part.type === 'tool' ? (part.result ?? []) : []))[0]
  }
  const spec = { sections: [{ paragraphs: ['Rent was 900.'] }] }
  const made = await call('make_document', { kind: 'docx', title: 'Costs', spec })
  const [document] = /d_[\w-]+/.exec(made)!
  const ops = [{ op: 'add_paragraph', text: 'Food was 300.' }]
  for (const name of ['Costs', 'Costs.docx'])
    expect(await call('edit_document', { document_id: name, ops })).toContain('Edited Costs')
  const deck = JSON.stringify({ title: 'Costs', slides: [{ title: 'Rent', bullets: ['900'] }] })
  await call('make_deck', { title: 'Costs', goal: 'Tell', source_file_id: document }, deck)
  const sent = bench.model.calls.map(({ body }) => body.messages.at(-1).content as string)
  expect(sent.find((text) => text.includes('Source material:'))).toContain('Food was 300.')
  await call('spawn_agent', { name: 'Ada', task: 'Check it', attachment_ids: [document] })
  const [agent]: Agent[] = bench.app.agents.agents.values().toArray()
  expect(agent.attachments).toMatchObject([{ name: 'Costs.docx' }])
})

test('a file that a model has written is the one that it reads, whatever is attached under that name', async () => {
  await homeWith()
  await using bench = await start({ settings: { alwaysAllow: ['write_file', 'edit_file'] } })
  const { id: fileId } = await bench.upload('notes.md', 'Old words')
  const { id } = await bench.post('/api/chats')
  const damaged = { type: 'media' } as MessagePart
  await bench.app.chats.postNote(id, [damaged], { source: 'media' })
  const [path, place] = ['notes.md', bench.app.store.filePath(fileId)]
  const calls = [
    { name: 'read_file', args: { path: place } },
    ...[path, place].map((path) => ({
      name: 'edit_file',
      args: { path, old_text: 'Old', new_text: 'New' },
    })),
    { name: 'write_file', args: { path, content: 'New words' } },
    { name: 'read_file', args: { path } },
  ]
  for (const call of calls) bench.model.reply({ tools: [call] })
  bench.model.reply('Done.')
  const { parts } = await bench.ask(id, 'Make them new', { attachmentIds: [fileId] })
  const [old, ...more] = parts.flatMap((part) => (part.type === 'tool' ? (part.result ?? []) : []))
  expect(old).toContain('Old words')
  for (const edited of more.slice(0, 2)) expect(edited).toContain('"notes.md" belongs to a chat')
  expect(more.at(-1)).toContain('New words')

  // So does an agent, whose steps stand in no chat.
  const { id: other } = await bench.post('/api/chats')
  bench.model.reply('Hello.')
  await bench.ask(other, 'Hello', { attachmentIds: [fileId] })
  for (const call of calls.slice(-2)) bench.model.reply({ tools: [call] })
  bench.model.reply('Done.')
  const agent = bench.app.agents.spawn({ name: 'Ada', task: 'Go on', tools: ['pc'], parentChatId: other })
  await expect.poll(() => agent.status).toBe('done')
  const results = agent.parts.flatMap((part) => (part.type === 'tool' ? (part.result ?? []) : []))
  expect(results.at(-1)).toContain('New words')
})

test('what is added to an attached file begins no new one, and goes into no other of that name', async () => {
  const home = await homeWith('plan.md')
  await using bench = await start({ settings: { alwaysAllow: ['write_file'] } })
  const files = await Promise.all(['list.md', 'plan.md'].map((name) => bench.upload(name, 'Tea')))
  const { id } = await bench.post('/api/chats')
  const calls = [
    { path: 'list.md', content: 'Milk', append: true },
    { path: 'plan.md', content: 'Milk', append: true },
    { path: 'plan.md', content: 'Tea, milk' },
    { path: 'list.md', content: 'Tea, milk' },
    { path: 'list.md', content: ', eggs', append: true },
    { path: join(home, 'plan.md'), content: '!', append: true },
  ]
  for (const args of calls) bench.model.reply({ tools: [{ name: 'write_file', args }] })
  bench.model.reply('Done.')
  const { parts } = await bench.ask(id, 'Add milk', { attachmentIds: files.map(({ id }) => id) })
  const isRefused = parts.flatMap((part) => (part.type === 'tool' ? part.status === 'error' : []))
  expect(isRefused).toEqual([true, true, true, false, false, false])
  const written = ['list.md', 'plan.md'].map((name) => readFileSync(join(home, name), 'utf8'))
  expect(written).toEqual(['Tea, milk, eggs', 'This is plan.md!'])
})

test('of two files of one name a model changes the one that it has read, or none', async () => {
  const home = await homeWith('plan.md', 'same.md')
  await using bench = await start({ settings: { alwaysAllow: ['edit_file'] } })
  const other = await bench.upload('plan.md', 'This is the new plan')
  const same = await bench.upload('same.md', 'This is same.md')
  const { id } = await bench.post('/api/chats')
  const paths = ['plan.md', 'same.md', join(home, 'plan.md')]
  for (const path of paths)
    bench.model.reply({ tools: [{ name: 'edit_file', args: { path, old_text: 'This', new_text: 'That' } }] })
  bench.model.reply('Done.')
  const { parts } = await bench.ask(id, 'Change them', { attachmentIds: [other.id, same.id] })
  expect(parts.flatMap((part) => (part.type === 'tool' ? part.result : []))).toEqual([
    `Error: "plan.md" belongs to this chat, and ${paths[2]} is another file. Give that path if you mean it.`,
    `Replaced 1 occurrence(s) in ${join(home, 'same.md')}`,
    `Replaced 1 occurrence(s) in ${paths[2]}`,
  ])
})
