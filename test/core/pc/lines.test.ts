import { writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { truncate } from '../../../common/text.ts'
import lines from '../../../core/pc/reader/lines.ts'
import { freshFolder } from '../../start.ts'

test('more lines than anybody can see are counted, and come as head and tail', async () => {
  const folder = await freshFolder()
  const path = join(folder, 'many.log')
  const rows = Array.from({ length: 400_000 }, (_, i) => `row ${i * 7}`)
  writeFileSync(path, rows.join('\r\n'))
  const numbered = rows.map((row, i) => `${String(i + 1).padStart(5)}  ${row}`).join('\n')
  const { text, count, total } = lines({ path, first: 1, limit: 1_000_000 })!
  expect([count, total]).toEqual([400_000, 400_000])
  expect(text === truncate(numbered, 200_000)).toBe(true)
  await rm(folder, { recursive: true })
})
