import { mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { editFileTool, writeFileTool } from '../../../core/tools/pc/change-files.ts'
import { freshFolder } from '../../start.ts'
import { call, startWithHands } from './pc-hands.ts'

test('who is asked learns which file a link leads to, and the link may not change until then', async () => {
  await using bench = await startWithHands()
  const folder = await freshFolder()
  const [path, real, other] = [
    join(folder, 'repo/CHANGES.md'),
    join(folder, 'real.txt'),
    join(folder, 'other.txt'),
  ]
  mkdirSync(join(folder, 'repo'))
  for (const file of [real, other]) writeFileSync(file, 'Old')
  const edit = { path, old_text: 'Old', new_text: 'New' }
  for (const [tool, args] of [
    [writeFileTool, { path, content: 'x', append: true }],
    [editFileTool, edit],
  ] as const) {
    rmSync(path, { force: true })
    symlinkSync(real, path)
    expect(await tool.summary!(args, { app: bench.app })).toContain(`The file that changes is ${real}.`)
    rmSync(path)
    symlinkSync(other, path)
    const context = { app: bench.app, signal: new AbortController().signal, progress() {} }
    await expect(tool.run(args, context)).rejects.toThrow('leads to another file now')
  }
  expect(readFileSync(other, 'utf8')).toBe('Old')
  const editDocument = bench.app.tools.forMain().find(({ name }) => name === 'edit_document')!
  for (const named of [{ path }, { document_id: path }]) {
    const card = await editDocument.summary!({ ...named, ops: [] }, { app: bench.app })
    expect(card).toContain(`The file that changes is ${other}.`)
  }
  expect(await call(bench, 'edit_file', edit), 'without a card').toContain('Replaced 1')
})
