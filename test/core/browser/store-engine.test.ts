import { spawnSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { findChromium } from '../../../scripts/chromium.mjs'
import { browserUser, Site, withBrowser } from '../../fakes/browser.ts'
import { freshFolder, start } from '../../start.ts'

/** As an application store starts its programs: in their place lies another folder. */
const APART = ['unshare', '-m', 'sh', '-c']
const canPartFolders = spawnSync(APART[0], ['-m', 'true']).status === 0

test.skipIf(!canPartFolders)('a file that the web engine may not open reaches the page whole', async () => {
  const [closed, bin] = [await freshFolder(), await freshFolder()]
  const program = join(bin, 'chromium')
  const script = `mount -t tmpfs none '${closed}'; exec "$@"`
  writeFileSync(
    program,
    `#!/bin/sh\n${APART.join(' ')} '${script.replaceAll("'", `'"'"'`)}' sh '${findChromium()}' "$@"\n`,
    {
      mode: 0o755,
    },
  )
  vi.stubEnv('BRENNIC_CHROMIUM', program)
  const file_path = join(closed, 'plan.txt')
  writeFileSync(file_path, 'The plan')
  const site = await new Site().listen()
  onTestFinished(() => site.close())
  const show = `files[0].text().then((text) => document.body.append(files[0].type + ' ' + text))`
  const url = site.page('/upload', `<input type=file onchange="${show}">`)

  await using bench = await start()
  await using _browser = withBrowser(bench)
  const use = browserUser(bench, { agentId: 'a1', agentName: 'Scout' })
  await use('open', { url })
  await use('upload_file', { ref: 1, file_path })
  await expect.poll(() => use('snapshot')).toContain('text/plain The plan')
})
