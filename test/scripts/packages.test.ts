import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  chmodSync,
  copyFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { isAlive } from '../../scripts/set-up-lock.mjs'
import { ROOT } from '../../shell/launch.ts'
import { lockFile, putFiles } from '../shell/updates/files.ts'
import { freshFolder } from '../start.ts'

const HERE = { os: [process.platform], cpu: [process.arch] }
const CARRIED = `node_modules/node-${process.platform}-${process.arch}`

/** What the program wants: one package, the Node that it carries, and a native part that an old Node cannot use. */
const WANTED = lockFile('1.0.0', {
  'node_modules/tea': { version: '1.0.0' },
  [CARRIED]: { version: '26.0.0', optional: true, ...HERE },
  'node_modules/native': { version: '1.0.0', optional: true, ...HERE },
  'node_modules/native-elsewhere': { version: '1.0.0', optional: true, os: ['beos'], cpu: ['x64'] },
  'node_modules/tool': { version: '1.0.0', dev: true },
})

/** As the real one does: it empties `node_modules`, and leaves out what the Node that runs it could not use. */
const NPM = `
  const fs = require('node:fs')
  fs.appendFileSync('npm.log', (process.env.IS_CARRIED ? 'carried ' : 'old ') + process.argv.slice(2, 3) + '\\n')
  fs.rmSync('node_modules', { recursive: true, force: true })
  const lock = JSON.parse(fs.readFileSync('package-lock.json', 'utf8'))
  delete lock.packages['node_modules/tool']
  delete lock.packages['node_modules/native-elsewhere']
  if (!process.env.IS_CARRIED) delete lock.packages['node_modules/native']
  fs.mkdirSync('${CARRIED}/bin', { recursive: true })
  fs.copyFileSync('carried-node', '${CARRIED}/bin/node')
  fs.mkdirSync('node_modules/.bin')
  fs.linkSync('${CARRIED}/bin/node', 'node_modules/.bin/node')
  fs.writeFileSync('node_modules/.package-lock.json', JSON.stringify(lock))`

const CARRIED_NODE = `#!/bin/sh
  if [ -e lacks-library ]; then echo 'libatomic.so.1: cannot open shared object file' >&2; exit 127; fi
  IS_CARRIED=1 exec ${process.execPath} "$@"`

/** A fresh clone, and a PC whose npm runs this script. */
async function clone(npm: string, system: string = process.arch) {
  const [folder, pc] = [await freshFolder(), await freshFolder()]
  cpSync(join(ROOT, 'scripts'), join(folder, 'scripts'), { recursive: true })
  putFiles(folder, { 'package-lock.json': WANTED, 'carried-node': CARRIED_NODE })
  chmodSync(join(folder, 'carried-node'), 0o755)
  putFiles(pc, { 'npm/bin/npm-cli.js': `#!${process.execPath}\n${npm}` })
  chmodSync(join(pc, 'npm/bin/npm-cli.js'), 0o755)
  mkdirSync(join(pc, 'bin'))
  if (npm) symlinkSync('../npm/bin/npm-cli.js', join(pc, 'bin', 'npm'))
  const pretend = `
    Object.defineProperty(process, 'versions', { value: { ...process.versions, node: '18.20.4' } })
    Object.defineProperty(process, 'arch', { value: '${system}' })`
  return {
    file: (name: string) => join(folder, name),
    read: (name: string) => readFileSync(join(folder, name), 'utf8'),
    start: (
      step = `import('./scripts/packages.mjs').then(({ installPackages }) => installPackages())`,
      node = process.execPath,
    ) => {
      const env = {
        ...process.env,
        https_proxy: 'http://ann:secret@proxy.example:8080',
        PATH: join(pc, 'bin'),
      }
      const child = spawn(node, ['--eval', `${pretend}\n${step}`], {
        cwd: folder,
        env,
        stdio: 'pipe',
      })
      onTestFinished(() => void child.kill('SIGKILL'))
      return child
    },
  }
}

async function endOf(child: ChildProcess): Promise<{ code: number | null; said: string }> {
  let said = ''
  child.stderr!.on('data', (text) => (said += text))
  const [code] = await once(child, 'close')
  return { code, said }
}

test('what npm leaves out under an old Node, it installs under the one that the program carries', async () => {
  const { start, read, file } = await clone(NPM)
  expect(await endOf(start())).toMatchObject({ code: 0 })
  expect(read('npm.log')).toBe('old ci\ncarried ci\n')
  expect(read('node_modules/.package-lock.json')).toContain('node_modules/native"')

  // It left a broken install, and another version of the program has come.
  writeFileSync(file('node_modules/.package-lock.json'), '{}')
  expect(await endOf(start())).toEqual({
    code: 0,
    said: 'Installing packages (once, about a minute)…\n',
  })
  expect(await endOf(start())).toEqual({ code: 0, said: '' })
  expect(read('npm.log')).toBe('old ci\ncarried ci\ncarried ci\n')
})

test('a system for which there is no carried Node hears before anything is fetched which one it needs', async () => {
  const { start, file } = await clone(NPM, 'ppc64')
  expect((await endOf(start())).said).toMatch(
    /^This system has no built-in runtime. Install Node 26 or newer/,
  )
  expect(existsSync(file('npm.log'))).toBe(false)
})

test('a PC without npm hears so', async () => {
  const { start } = await clone('')
  expect((await endOf(start())).said).toMatch(/^npm is missing/)
})

test('a library that the carried Node lacks is named, and once it is there the start goes on', async () => {
  const { start, read, file } = await clone(NPM)
  writeFileSync(file('lacks-library'), '')
  for (let tries = 0; tries < 2; tries++) {
    expect((await endOf(start())).said).toContain('libatomic1 on Debian')
    // What `npm start` would run at the next try.
    expect(existsSync(file('node_modules/.bin/node'))).toBe(false)
  }
  rmSync(file('lacks-library'))
  expect(await endOf(start())).toMatchObject({ code: 0 })
  expect(read('npm.log')).toBe('old ci\ncarried ci\n')
})

test.each([
  ['npm error Exit handler never called!', 0, 'The packages could not be fetched. Check the network'],
  ['npm error code EAI_AGAIN', 1, 'fetched. Check the network, the proxy proxy.example:8080 (if you need'],
  ['npm error code ENOSPC', 1, 'is full, and the packages need'],
  ['npm error code SELF_SIGNED_CERT_IN_CHAIN', 1, 'set NODE_EXTRA_CA_CERTS'],
  ['npm error code CERT_NOT_YET_VALID', 1, "By this PC's clock it is"],
  ['npm http fetch GET tea attempt 3 failed with EAI_AGAIN', undefined, 'The packages could not be fetched'],
  ['npm error code E503', 1, "npm's registry has trouble at the moment (503). Wait a while and start again."],
  ['npm error code E401', 1, 'Run "npm login" and start again.'],
  ['npm http fetch GET 403 tea\nnpm error code E403', 1, 'The proxy in HTTPS_PROXY refuses'],
  ['npm error Something else', 1, 'npm error Something else\nnpm could not install the packages.'],
])('a failure is told in words: %s', async (words, code, told) => {
  const end = code === undefined ? 'setInterval(() => {}, 1000)' : `process.exitCode = ${code}`
  const { start, file } = await clone(`console.error(${JSON.stringify(words)}); ${end}`)
  const { code: result, said } = await endOf(start())
  expect(result).toBe(1)
  expect(said).toContain(told)
  expect(existsSync(file('.setup'))).toBe(false)
})

const ANEW = 'old ci\ncarried ci\n'

test.each([
  ['a part that broke off on its way, of which npm says nothing', 'native', '', 'could not be fetched', ANEW],
  [
    'the same where the registry refuses something else',
    'native',
    'npm http fetch GET 404 https://npm.example/npm',
    'could not be fetched',
    ANEW,
  ],
  ['a part that the registry refuses', 'native', 'npm http fetch GET 403 https://npm.example/native', '', ''],
  ['files that a full disk has emptied', '', 'npm warn tar ENOSPC', 'is full, and the packages need', ANEW],
])('what npm takes for complete: %s', async (_, lost, words, told, again) => {
  const { start, read, file } = await clone(`${NPM}
    if (fs.existsSync('trouble')) {
      delete lock.packages['node_modules/${lost}']
      fs.writeFileSync('node_modules/.package-lock.json', JSON.stringify(lock))
      console.error('${words}')
    }`)
  writeFileSync(file('trouble'), '')
  const { code, said } = await endOf(start())
  expect([code, said]).toEqual([told ? 1 : 0, expect.stringContaining(told)])
  rmSync(file('trouble'))
  writeFileSync(file('npm.log'), '')
  expect(await endOf(start())).toMatchObject({ code: 0 })
  expect(read('npm.log')).toBe(again)
})

test('a refused part without which the interface cannot be built is named, and asked for again', async () => {
  const { start, file } = await clone(NPM)
  await endOf(start())
  putFiles(file('node_modules'), {
    '.left-out': 'node_modules/@tea/native',
    'vite/bin/vite.js': `throw new Error('Cannot find native binding.')`,
  })
  const build = `import('./scripts/setup.mjs').then(({ buildInterface }) => buildInterface())`
  expect((await endOf(start(build))).said).toMatch(/refuses what the program needs: @tea\/native\. Have it/)
  expect(existsSync(file('node_modules/.left-out'))).toBe(false)
})

test('a Node of which an earlier set-up has left only a part is installed anew', async () => {
  const { start, read, file } = await clone(NPM)
  putFiles(file('.'), { [`${CARRIED}/bin/node`]: '\x7fELF' })
  chmodSync(file(`${CARRIED}/bin/node`), 0o755)
  expect(await endOf(start())).toMatchObject({ code: 0 })
  expect(read('npm.log')).toBe('old ci\ncarried ci\n')
})

test('a folder that came by a synced drive, without links and rights, starts', async () => {
  const { start, read, file } = await clone(NPM)
  await endOf(start())
  chmodSync(file(`${CARRIED}/bin/node`), 0o644)
  rmSync(file('node_modules/.bin'), { recursive: true })
  expect(await endOf(start(`import('./scripts/packages.mjs').then(({ ownNode }) => ownNode())`))).toEqual({
    code: 0,
    said: '',
  })
  expect(read('npm.log')).toBe(ANEW)
})

test('the Node that runs the set-up is not taken away with the links of another package manager', async () => {
  const { start, read, file } = await clone(NPM)
  putFiles(file('.'), { 'node_modules/.store/bin/keep': '' })
  copyFileSync(process.execPath, file('node_modules/.store/bin/node'))
  symlinkSync('.store', file(CARRIED))
  expect(await endOf(start(undefined, file('node_modules/.store/bin/node')))).toMatchObject({ code: 0 })
  expect(read('npm.log')).toContain('ci')
})

test('a lock that a killed start has left holds up nothing', async () => {
  const { start, file } = await clone(NPM)
  const gone = spawn('true')
  await once(gone, 'exit')
  writeFileSync(file('.setup'), String(gone.pid))
  expect(await endOf(start())).toEqual({ code: 0, said: 'Installing packages (once, about a minute)…\n' })
})

test('a set-up that is interrupted ends npm with it, and the next start goes on', async () => {
  const { start, read, file } = await clone(`
    require('node:fs').writeFileSync('npm.pid', String(process.pid))
    process.on('SIGINT', () => {})
    setInterval(() => {}, 1000)`)
  const child = start()
  await expect.poll(() => existsSync(file('npm.pid')) && read('npm.pid')).toBeTruthy()
  child.kill('SIGINT')
  expect(await endOf(child)).toMatchObject({ code: 1 })
  expect([isAlive(Number(read('npm.pid'))), existsSync(file('.setup'))]).toEqual([false, false])
})
