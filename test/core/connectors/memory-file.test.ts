import { execFileSync } from 'node:child_process'
import { cpSync, existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { memoryFiles } from '../../../scripts/memory-copies.mjs'
import { ROOT } from '../../../shell/launch.ts'
import { installedNpx, localConnector } from '../../fakes/connectors.ts'
import { fakeProgram } from '../../fakes/program.ts'
import { lockFile, putFiles } from '../../shell/updates/files.ts'
import { freshFolder, start } from '../../start.ts'
import { call, connect } from './connecting.ts'

const SERVER = '@modelcontextprotocol/server-memory'
const IN_PACKAGE = `node_modules/${SERVER}/dist/memory.jsonl`

const person = (name: string, ...observations: string[]) =>
  JSON.stringify({ type: 'entity', name, entityType: 'person', observations })

async function homeWith(files: Record<string, string>): Promise<string> {
  const home = await freshFolder()
  putFiles(home, files)
  vi.stubEnv('HOME', home)
  onTestFinished(() => void vi.unstubAllEnvs())
  return home
}

test('what the Memory server kept in its packages is there again, and what is deleted then stays so', async () => {
  const likes = JSON.stringify({ type: 'relation', from: 'Ada', to: 'Ben', relationType: 'likes' })
  await homeWith({
    [`.npm/_npx/1a/${IN_PACKAGE}`]: [person('Ada', 'Plays chess'), person('Ben'), likes].join('\n'),
    [`.npm/_npx/2b/${IN_PACKAGE}`]: [person('Ada', 'Has a dog'), likes, '{"type":"ent'].join('\n'),
  })
  installedNpx()
  // As pasted from a README, with the place of the file left open.
  const entry = localConnector('notes', ['-y', SERVER], { command: 'npx', env: { MEMORY_FILE_PATH: '' } })
  await using bench = await start({ settings: { mcpServers: [entry] } })
  const graph = async () => {
    await bench.post('/api/mcp/notes/connect')
    return JSON.parse((await call(bench, 'notes', 'read_graph')).text!)
  }
  expect(await graph()).toEqual({
    entities: [
      { name: 'Ada', entityType: 'person', observations: ['Plays chess', 'Has a dog'] },
      { name: 'Ben', entityType: 'person', observations: [] },
    ],
    relations: [{ from: 'Ada', to: 'Ben', relationType: 'likes' }],
  })

  await call(bench, 'notes', 'delete_entities', { entityNames: ['Ada', 'Ben'] })
  await bench.restart()
  expect(await graph()).toEqual({ entities: [], relations: [] })
  // A file of the person's own is never filled with it.
  const own = join(bench.dir, 'own.jsonl')
  await connect(bench, { ...entry, id: 'own', env: { MEMORY_FILE_PATH: own } })
  expect(existsSync(own)).toBe(false)
})

test('npm deletes all packages, but not what the Memory server has kept in one', async () => {
  const home = await homeWith({})
  const program = join(home, 'program')
  cpSync(join(ROOT, 'scripts'), join(program, 'scripts'), { recursive: true })
  putFiles(program, {
    'package-lock.json': lockFile('1.0.0', { 'node_modules/new': { version: '1.0.0' } }),
    [IN_PACKAGE]: person('Ada'),
    [`.versions/1.1.0/${IN_PACKAGE}`]: person('Ben'),
  })
  fakeProgram(
    'npm',
    `const fs = require('node:fs')
    fs.rmSync('node_modules', { recursive: true, force: true })
    fs.mkdirSync('node_modules')
    fs.copyFileSync('package-lock.json', 'node_modules/.package-lock.json')`,
  )
  const setUp = `import('./scripts/packages.mjs').then((setup) => setup.installPackages())`
  execFileSync(process.execPath, ['--eval', setUp], { cwd: program, stdio: 'pipe' })

  expect(existsSync(join(program, IN_PACKAGE))).toBe(false)
  for (const root of [program, join(program, '.versions', '1.1.0')])
    expect(memoryFiles(root).map((file) => readFileSync(file, 'utf8'))).toEqual([
      person('Ada'),
      person('Ben'),
    ])
})
