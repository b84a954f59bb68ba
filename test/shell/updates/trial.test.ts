import { join } from 'node:path'
import { expect, test } from 'vitest'
import { trialIn } from '../../../scripts/versions.mjs'
import { mayStart } from '../../../shell/updates/trial.ts'
import { freshFolder } from '../../start.ts'
import { putFiles } from './files.ts'

test('a new version that never comes up has two starts, however often it is clicked meanwhile', async () => {
  const install = await freshFolder()
  const update = join(install, '.versions', '1.1.0')
  const current = '.versions/current.json'
  putFiles(install, { [current]: { version: '1.1.0', before: '1.0.0' } })
  const startedBy = (pid: number) => putFiles(install, { [current]: { ...trialIn(update), pid } })

  for (let start = 0; start < 2; start++) {
    expect(mayStart(update)).toBe(true)
    startedBy(process.ppid)
    for (let click = 0; click < 5; click++) expect(mayStart(update), 'while it still comes up').toBe(true)
    startedBy(0)
  }
  expect(mayStart(update)).toBe(false)
})
