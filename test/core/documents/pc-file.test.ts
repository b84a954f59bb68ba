import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { readOfficeBuffer } from '../../../core/documents/import.ts'
import { wordFile } from '../../fakes/office-files.ts'
import { call, startWithHands } from '../tools/pc-hands.ts'

const TOOLS = ['make_document', 'edit_document', 'read_document', 'write_file', 'edit_file']
const textOf = (path: string) => {
  const { heading, paragraphs } = readOfficeBuffer(readFileSync(path), 'docx').doc.sections[0]
  return [heading, ...paragraphs]
}

test('a Word file of this PC is changed where it lies, and every version before can be had back', async () => {
  await using bench = await startWithHands(TOOLS)
  const path = join(bench.dir, 'Contract.docx')
  const first = wordFile(['Contract', 'Tenant: Ann Smit'])
  writeFileSync(path, first)

  const plain = {
    write_file: { content: 'Tenant: Ann Smith' },
    edit_file: { old_text: 'Smit', new_text: 'Smith' },
  }
  for (const [name, args] of Object.entries(plain))
    expect(await call(bench, name, { path, ...args })).toContain('Change it with edit_document')
  expect(await call(bench, 'write_file', { path: join(bench.dir, 'new.pdf'), content: 'a' })).toContain(
    'is a PDF',
  )
  expect(await call(bench, 'write_file', { path: join(bench.dir, 'new.doc'), content: 'a' })).toContain(
    'make a new one with make_document',
  )
  expect(readFileSync(path)).toEqual(Buffer.from(first))
  expect(await call(bench, 'read_document', { path })).toContain('"heading": "Contract"')
  expect((await bench.get('/api/documents')).documents).toEqual([])

  const edit = (find: string, text: string) =>
    call(bench, 'edit_document', { path, ops: [{ op: 'replace_paragraph', find, text }] })
  const said = await edit('Ann Smit', 'Ann Smith')
  expect(said).toContain(`Now v2. Saved in ${path}`)
  expect(said).not.toContain('is open')
  expect(textOf(path)).toEqual(['Contract', 'Tenant: Ann Smith'])

  // Somebody goes on with the file in an Office program.
  writeFileSync(path, wordFile(['Contract', 'Tenant: Ann Smith', 'Rent: 500']))
  writeFileSync(join(bench.dir, '~$ntract.docx'), 'Ann')
  const again = await edit('500', '550')
  expect(again).toContain('Now v4.')
  expect(again).toContain('The file is open in an Office program')
  expect(textOf(path)).toEqual(['Contract', 'Tenant: Ann Smith', 'Rent: 550'])
  expect(await call(bench, 'edit_document', { path, ops: [{ op: 'set_title', title: 'Lease' }] })).toContain(
    'rename the file itself',
  )

  const [, id] = /document_id: (\S+)/.exec(said)!
  rmSync(path)
  await bench.post(`/api/documents/${id}/restore`, { version: 1 })
  expect(readFileSync(path)).toEqual(Buffer.from(first))
  const { versions } = await bench.get(`/api/documents/${id}?brief`)
  expect(versions.map(({ note }: { note: string }) => note).toSpliced(1, 1)).toEqual([
    'imported',
    'as found on this PC',
    expect.stringContaining('500'),
    'restored from v1',
  ])
})

test('a new document is saved where it was asked for, and takes no file away', async () => {
  await using bench = await startWithHands(TOOLS)
  const make = (path: string, kind = 'docx') =>
    call(bench, 'make_document', {
      kind,
      title: 'Packing list',
      spec: { sections: [{ heading: 'Bring', paragraphs: ['A tent'] }] },
      path,
    })
  const path = join(bench.dir, 'Packing list.docx')
  expect(await make(bench.dir)).toContain(`Saved as ${path}`)
  expect(textOf(path)).toEqual(['Bring', 'A tent'])
  expect(await make(path)).toContain('is there already')
  const ops = [{ op: 'add_paragraph', text: 'A lamp' }]
  expect(await call(bench, 'edit_document', { document_id: path, ops })).toContain('Now v2.')
  expect(textOf(path)).toEqual(['Bring', 'A tent', 'A lamp'])
  const table = join(bench.dir, 'costs.csv')
  writeFileSync(table, 'Item,Cost')
  expect(await call(bench, 'edit_document', { path: table, ops })).toContain('CSV file, take edit_file')
  expect(await make(bench.dir, 'pdf')).toContain('For a PDF make the docx with a path')
})

test('an edit tells of the copy in Downloads in which somebody has written', async () => {
  await using bench = await startWithHands(TOOLS)
  bench.app.downloadsDir = join(bench.dir, 'Downloads')
  const spec = { sections: [{ heading: 'Bring', paragraphs: ['A tent'] }] }
  const made = await call(bench, 'make_document', { kind: 'docx', title: 'Packing list', spec })
  const [, id] = /document_id: (\S+)/.exec(made)!
  const { path } = await bench.post(`/api/documents/${id}/export-file`)
  const add = (where: object, text: string) =>
    call(bench, 'edit_document', { ...where, ops: [{ op: 'add_paragraph', text }] })
  expect(await add({ document_id: id }, 'A lamp')).not.toContain(path)

  writeFileSync(path, wordFile(['Bring', 'A tent', 'Grandma']))
  expect(await add({ document_id: id }, 'A map')).toContain(`its copy ${path}`)
  expect(await add({ path }, 'A map')).toContain(`Saved in ${path}`)
  expect(textOf(path)).toEqual(['Bring', 'A tent', 'Grandma', 'A map'])
})

test('who lets all edits of documents pass is still asked about a file of this PC', async () => {
  await using bench = await startWithHands(['edit_document'])
  const path = join(bench.dir, 'Contract.docx')
  writeFileSync(path, wordFile(['Contract']))
  const asked = bench.event('approval.request').then(({ id, tool, summary }) => {
    expect([tool, summary]).toEqual(['edit_file', expect.stringContaining(path)])
    return bench.post(`/api/approvals/${id}`, { decision: 'deny' })
  })
  const ops = [{ op: 'add_paragraph', text: 'Signed' }]
  expect(await call(bench, 'edit_document', { path, ops })).toContain('did not allow')
  await asked
  expect(textOf(path)).toEqual(['Contract'])
})

test('whoever trusts the tool when asked about a file of this PC is not asked again about that very edit', async () => {
  await using bench = await startWithHands([])
  const path = join(bench.dir, 'Contract.docx')
  writeFileSync(path, wordFile(['Contract']))
  const { approvals } = bench.app
  const asked: string[] = []
  const ops = [{ op: 'add_paragraph', text: 'Signed' }]
  const edited = call(bench, 'edit_document', { path, ops })
  await expect.poll(() => approvals.list()).toHaveLength(1)
  bench.app.events.listen((type) => type === 'approval.request' && asked.push(type))
  approvals.resolve(approvals.list()[0].id, 'always')
  expect(await edited).toContain(`Saved in ${path}`)
  expect([asked, bench.app.store.settings.alwaysAllow]).toEqual([[], ['edit_document']])
})
