import { execFileSync, spawnSync } from 'node:child_process'
import { cpSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, onTestFinished, test, vi } from 'vitest'
import { RESUME_NOTE } from '../../../core/agents/conversation.ts'
import { ROOT } from '../../../shell/launch.ts'
import { holdAnswers, reaches, startAgent, tailOf } from '../../core/agents/crew.ts'
import { startModelServer } from '../../fakes/model-server.ts'
import { serveFeed } from '../../fakes/update-feed.ts'
import { freshFolder } from '../../start.ts'
import { Program } from '../program.ts'
import { lockFile, putFiles } from './files.ts'

/** All of the program but its packages: installing those would take minutes, and what builds the interface is a fake. */
const COPIED = ['bin', 'common', 'core', 'shell', 'scripts', 'installer-linux', 'installer-mac']
const BUILDER = `
  const fs = require('node:fs')
  fs.mkdirSync('dist', { recursive: true })
  fs.writeFileSync('dist/index.html', '')`
const BORROW_PACKAGES = `
  import { registerHooks } from 'node:module'
  const ours = ${JSON.stringify(pathToFileURL(join(ROOT, 'package.json')))}
  registerHooks({
    resolve(name, context, next) {
      try { return next(name, context) } catch { return next(name, { ...context, parentURL: ours }) }
    },
  })`

async function checkout(feed: string) {
  const folder = await freshFolder()
  for (const name of COPIED) cpSync(join(ROOT, name), join(folder, name), { recursive: true })
  const env = { PATH: process.env.PATH, HOME: folder }
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, env, stdio: 'pipe' })
  git('init')
  putFiles(folder, { '.gitignore': 'node_modules/\ndist/\n.setup', 'node_modules/vite/bin/vite.js': BUILDER })
  return {
    folder,
    set: (version: string) =>
      putFiles(folder, {
        'package.json': { version, type: 'module' },
        'package-lock.json': lockFile(version),
      }),
    commit() {
      git('add', '.')
      git('-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', 'commit', '-m', 'More')
    },
    release: () =>
      spawnSync(process.execPath, [join(folder, 'scripts', 'release.mjs'), feed], { env, encoding: 'utf8' })
        .stderr,
  }
}

/** A release 1.0.0 that somebody has unpacked, and the checkout from which the next ones come. */
async function installed() {
  const [served, home] = [await freshFolder(), await freshFolder()]
  const source = await checkout(served)
  source.set('1.0.0')
  source.commit()
  expect(source.release()).toContain('Brennic AI 1.0.0 is in')

  execFileSync('tar', ['-xzf', join(served, 'brennic-ai-1.0.0.tar.gz')], { cwd: home })
  const install = join(home, 'brennic-ai')
  putFiles(home, { 'borrow.mjs': BORROW_PACKAGES })
  const model = await startModelServer()
  onTestFinished(() => model.close())
  const config = {
    openrouterApi: model.url,
    updateFeed: (await serveFeed(served)).origin,
    updateCheck: { first: 1, every: 100, afterWake: 1 },
    awayPoll: 20,
    updateQuitDelay: 1,
    resumeDelay: 1,
    fileIndexDelay: 3_600_000,
  }
  const env = {
    DISPLAY: '',
    WAYLAND_DISPLAY: '',
    BRENNIC_CONFIG: JSON.stringify(config),
    NODE_OPTIONS: `--import=${join(home, 'borrow.mjs')}`,
  }
  const starter = join(install, 'bin', 'brennic.mjs')
  const program = new Program(await freshFolder(), ['--password-store=basic'], env, undefined, starter)
  onTestFinished(() => program[Symbol.asyncDispose]())
  await program.enter()
  expect(program.output, 'a release brings the built interface').not.toContain('Building')
  return { ...source, install, model, program }
}

test('a release finds the next in its feed, restarts into it and goes on with a paused agent', async () => {
  const { set, commit, release, install, model, program } = await installed()
  expect(release()).toContain('holds 1.0.0 already')
  await program.put('/api/secrets', { openrouterKey: 'test-key' })
  const held = holdAnswers(model)
  model.reply({ tools: [{ name: 'list_tasks' }] })
  const { id } = await startAgent(program, 'Work')
  await held.asked('Work')

  set('1.1.0')
  expect(release()).toContain('only what is committed')
  commit()
  release()
  const outcome = await program.event('app.update', ({ status }) => status === 'ready' || status === 'error')
  expect(outcome).toMatchObject({ status: 'ready', current: '1.0.0', version: '1.1.0' })

  await program.post('/api/app/prepare-update')
  model.answer = 'Done.'
  // Without a window, a page that is open counts as the person.
  program.disconnect()
  program.events = []
  await vi.waitUntil(() => program.output.split('in your browser').length === 3)
  await program.enter()
  await reaches(program, id, 'done')
  expect(tailOf(model.calls[2]).slice(1)).toEqual([expect.stringMatching(/^tool: /), `user: ${RESUME_NOTE}`])
  expect(await program.event('app.update')).toMatchObject({ current: '1.1.0' })

  const update = join(install, '.versions', '1.1.0')
  const commandLine = readFileSync(`/proc/${program.child.pid}/cmdline`, 'utf8').split('\0')
  expect(commandLine.slice(1, 4)).toEqual([
    join(update, 'shell', 'first-start.ts'),
    '--quiet',
    '--password-store=basic',
  ])
  for (const script of ['installer-linux/prereqs.sh', 'installer-mac/install-brennic-ai.sh'])
    expect(statSync(join(update, script)).mode & 0o122, script).toBe(0o100)
  // What starts at sign-in must outlast this version.
  const ask = `console.log((await import('./shell/launch.ts')).starter({}))`
  const atSignIn = execFileSync(process.execPath, ['--eval', ask], { cwd: update, encoding: 'utf8' })
  expect(atSignIn.trim()).toBe(join(install, 'bin', 'brennic-ai'))
  await program.post('/api/app/quit')
  expect(await program.ended()).toBe(0)
})

test('a release that does not start gives way to the one before, which finds the mend', async () => {
  const { set, commit, release, folder, install, program } = await installed()
  const MAIN = 'shell/main.ts'
  const CONFIG = 'core/config.ts'
  const [main, config] = [MAIN, CONFIG].map((file) => readFileSync(join(folder, file), 'utf8'))
  const publish = (version: string, files: Record<string, string>) => {
    putFiles(folder, { [MAIN]: main, [CONFIG]: config, ...files })
    set(version)
    commit()
    release()
  }
  const current = () => JSON.parse(readFileSync(join(install, '.versions', 'current.json'), 'utf8'))
  // Nobody is at the keyboard.
  program.disconnect()

  const fault = `throw new Error('The lid is stuck')`
  const faulty = {
    '1.1.0': { [MAIN]: `${fault}\n${main}` },
    '1.1.1': { [MAIN]: main.replace('async function start(): Promise<void> {', `$&\n  ${fault}`) },
    // It hangs, and is given less time.
    '1.1.2': {
      [MAIN]: 'setInterval(() => {}, 1000)',
      [CONFIG]: config.replace(/firstStartPatience: .+/, 'firstStartPatience: 100,'),
    },
  }
  for (const [at, [version, files]] of Object.entries(faulty).entries()) {
    publish(version, files)
    await vi.waitUntil(() => program.output.split('in your browser').length === at + 3)
    expect(program.output).toContain(
      `${version} does not start here. 1.0.0 takes over until the next release.`,
    )
    expect(current()).toEqual({ version: '1.0.0', failed: version })
  }

  publish('1.2.0', {})
  await expect.poll(current).toEqual({ version: '1.2.0' })
  await program.enter()
  expect(await program.event('app.update')).toMatchObject({ current: '1.2.0' })
})
