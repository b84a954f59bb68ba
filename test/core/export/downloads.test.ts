import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { App } from '../../../common/app.ts'
import { newDownloadsFolder, saveToDownloads } from '../../../core/export/downloads.ts'
import { freshFolder } from '../../start.ts'

test('who asks at once for one name gets one each, and no name leads out of the folder', async () => {
  const downloadsDir = join(await freshFolder(), 'exports')
  const app = { downloadsDir } as App
  const files = ['Plan', 'Plan', '../Plan'].map((name) => saveToDownloads(app, name, '.md', 'x'))
  await Promise.all([...files, ...['Plan', 'Plan', '..'].map((name) => newDownloadsFolder(app, name))])
  expect(readdirSync(downloadsDir).sort()).toEqual([
    '-',
    '..-Plan.md',
    'Plan',
    'Plan (2)',
    'Plan (2).md',
    'Plan.md',
  ])
})
