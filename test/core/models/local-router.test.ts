import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startLocalRouter } from '../../../core/models/local-router.ts'
import { fakeProgram } from '../../fakes/program.ts'
import { modelApp } from './model-app.ts'

const MANAGER = `
const fs = require('node:fs')
if (fs.existsSync(__dirname + '/broken')) {
  console.error('Unit llm.service not found.')
  process.exit(5)
}
fs.writeFileSync(__dirname + '/started', process.argv.slice(2).join(' '))
`

test.runIf(process.platform === 'linux')(
  'the first server that can be started is, unless one answers',
  async () => {
    await using it = await modelApp()
    const folder = fakeProgram('systemctl', MANAGER)
    const started = () => readFileSync(join(folder, 'started'), 'utf8')
    const { store } = it.app
    const [near] = store.settings.localServers
    store.saveSettings({ localServers: [near, { ...near, id: 'b', start: 'systemd:llm.service' }] })

    expect(await startLocalRouter(it.app)).toBe(true)
    expect(started).toThrow()

    it.model.on('GET /models', () => {
      try {
        return { data: [{ id: started() }] }
      } catch {
        return { data: [] }
      }
    })
    expect(await startLocalRouter(it.app)).toBe(true)
    expect(started()).toBe('--user start -- llm.service')

    it.model.on('GET /models', () => ({ data: [] }))
    writeFileSync(join(folder, 'broken'), '')
    await expect(startLocalRouter(it.app)).rejects.toThrow('did not start: Unit llm.service not found.')
    store.saveSettings({ localServers: [{ ...near, start: '/nowhere/start.sh' }] })
    await expect(startLocalRouter(it.app)).rejects.toThrow('No start script found: /nowhere/start.sh.')
  },
)
