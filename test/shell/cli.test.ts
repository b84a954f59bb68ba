/*
 * Mostly starts the program as a child process, as a script would, and checks its exit code, what
 * it prints on stdout and what becomes of the caller's files. `commandLine` prepares the folders
 * and the functions that start programs; `result` and `summary` wait for a program to end and read
 * what it printed. Programs begun from one `commandLine` share a data folder, so a later one can
 * hand its work to the copy already running there. Tests with a model hold its answers back to fix
 * the order of events between processes.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { finished } from 'node:stream/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { Store } from '../../core/store/store.ts'
import { parseCli } from '../../shell/cli/modes.ts'
import { holdAnswers, isPlanning, taskOf } from '../core/agents/crew.ts'
import { startModelServer } from '../fakes/model-server.ts'
import { freshFolder, start } from '../start.ts'
import { Program } from './program.ts'
import { startScreen } from './screen.ts'

/**
 * `{focus}` is filled with an area, so the single task reads "Rate green", the text that tests
 * wait for.
 */
const SPEC = { goal: 'Rate teas', count: 1, areas: ['green'], task_template: 'Rate {focus}' }
const CLOSED = '{"ok":false,"error":"Brennic AI was closed before the swarm finished"}\n'

/** A data folder, a folder for the caller's files, and the program without a screen or a keyring. */
async function commandLine(modelUrl = 'http://127.0.0.1:1', dataDir?: string) {
  const dir = dataDir ?? (await freshFolder())
  const files = await freshFolder()
  const settings = {
    openrouterApi: modelUrl,
    instancePoll: 5,
    jobPoll: 20,
    awayPoll: 20,
    fileIndexDelay: 3_600_000,
  }
  const env = { DISPLAY: '', WAYLAND_DISPLAY: '', BRENNIC_CONFIG: JSON.stringify(settings), KEY: 'test-key' }
  const file = (name: string, content: string | Uint8Array) => {
    writeFileSync(join(files, name), content)
    return join(files, name)
  }
  const begin = (args: string[], more = {}) => {
    // `more` is spread last, so a test can override the defaults, as the window test does with
    // DISPLAY.
    const program = new Program(dir, [...args, '--password-store=basic'], { ...env, ...more })
    onTestFinished(() => program[Symbol.asyncDispose]())
    return program
  }
  // The merge is shallow: a `secrets` given in `spec` replaces the whole default block. The name
  // sets both the spec file and the output folder, so using a name twice writes to the same
  // folder.
  const swarm = (name: string, spec = {}, more = {}) => {
    const whole = { ...SPEC, secrets: { openrouterKey: { env: 'KEY' } }, ...spec }
    return begin(
      ['--run-swarm', file(`${name}.json`, JSON.stringify(whole)), `--out=${join(files, name)}`],
      more,
    )
  }
  return { dir, files, file, begin, swarm }
}

/** The program's exit code, and all that it printed for scripts. */
async function result(program: Program): Promise<[number | null, string]> {
  // A process can exit before its pipe has been read to the end, so the stream is awaited as well
  // as the exit.
  await finished(program.child.stdout!)
  return [await program.ended(), program.stdout]
}

/** What a swarm came to; fails unless that is one line of JSON. */
async function summary(program: Program) {
  const [code, stdout] = await result(program)
  // The dot matches no line break, so a second line on stdout fails here, and the program's output
  // is shown as the reason.
  expect(stdout, program.output).toMatch(/^.+\n$/)
  return { code, ...JSON.parse(stdout) }
}

async function modelServer() {
  const model = await startModelServer()
  onTestFinished(() => model.close())
  return model
}

// The cases fix four rules: without a mode the result is undefined, a value is split off at the
// first equals sign only, importing a secret wins over running a swarm, and the first of two
// repeated flags counts.
test.each<[string, object | undefined]>([
  ['--quiet --out x', undefined],
  ['--import-secret=braveKey --file=a=b', { mode: 'import-secret', name: 'braveKey', file: 'a=b' }],
  ['--run-swarm a --import-secret --file x', { mode: 'import-secret', name: '', file: 'x' }],
  ['--run-swarm a --run-swarm=b', { mode: 'run-swarm', spec: 'a', out: null }],
])('the arguments %s', (line, expected) => {
  expect(parseCli(line.split(' '))).toEqual(expected)
})

test('a key is saved and its file wiped; a file that could not be saved stays', async () => {
  const { dir, file, begin } = await commandLine()
  const imports = async (name: string, content: string | Uint8Array) => {
    const path = file(`${name}.txt`, content)
    const program = begin(['--import-secret', name, '--file', path])
    // The elements are evaluated in order, so the file is looked for only after the program has
    // ended.
    return [...(await result(program)), existsSync(path)]
  }
  // All begin at once, and each waits until the one before has let go of the data folder.
  const outcomes = await Promise.all([
    imports('githubToken', '\ufeff  ghp_1 \r\n'),
    imports('webSecret', 'pässword'),
    imports('hermesKey', 'key'),
    imports('braveKey', ' \n'),
    imports('openrouterKey', Buffer.from('\ufeffkey', 'utf16le')),
  ])
  expect(outcomes).toEqual([
    [0, 'saved githubToken\n', false],
    [0, 'saved webSecret\n', false],
    [2, '', true],
    [2, '', false],
    [3, '', true],
  ])
  // Reading the folder with a new store shows what reached the disk: byte order mark and
  // surrounding blanks are gone, and the non-ASCII letter is intact.
  expect(Object.fromEntries(new Store(dir).secrets)).toEqual({ githubToken: 'ghp_1', webSecret: 'pässword' })
})

test('a later start tells the address of a copy that has no window', async () => {
  const { begin } = await commandLine()
  const first = begin([])
  // The first copy keeps running, so its output is polled; `result` would wait for an end that
  // does not come.
  await expect.poll(() => first.stdout).toContain('in your browser')
  const [address] = first.stdout.match(/http\S+/)!
  expect(await result(begin([]))).toEqual([0, expect.stringContaining(address)])
})

test('bad input ends with 2 before anything starts', async () => {
  const { dir, file, begin, swarm } = await commandLine()
  // The first start lacks `--out` and prints no JSON, so it is checked apart from the others,
  // which each print a summary.
  const [usage, ...others] = [
    begin(['--run-swarm', 'spec.json']),
    swarm('count', { count: 0 }),
    swarm('key', { secrets: { braveKey: { file: 'missing.txt' } } }),
    swarm('folder', { context_paths: ['missing'] }),
    begin(['--run-swarm', file('good.json', JSON.stringify(SPEC)), '--out', file('taken', '')]),
  ]
  expect(await result(usage)).toEqual([2, ''])
  expect(await Promise.all(others.map(summary))).toEqual(
    [
      /^bad spec .*count\.json: spec\.count must/,
      /^spec\.secrets: ENOENT$/,
      /^spec\.context_paths .*missing: ENOENT$/,
      /^--out .*taken: E/,
    ].map((text) => ({ code: 2, ok: false, error: expect.stringMatching(text) })),
  )
  expect(existsSync(join(dir, 'session.json'))).toBe(false)
})

test('alone it runs the swarm itself, and stays until a job that it was handed has been read', async () => {
  const model = await modelServer()
  const held = holdAnswers(model)
  const holding = model.answer as (call: unknown) => string
  // Planning calls get an empty list at once; the other calls stay held until the test releases
  // them.
  model.answer = (call) => (isPlanning(call) ? '[]' : holding(call))
  const { dir, files, file, swarm } = await commandLine(model.url)
  // The left-over session names a process that is alive, this test itself, but a port with no copy
  // behind it. A live process number must not be enough to make the program hand its swarm over.
  writeFileSync(join(dir, 'session.json'), JSON.stringify({ port: 1, token: 'stale', pid: process.pid }))

  const first = swarm('first', { task_template: 'First {focus}' })
  // Once the first swarm's task has reached the model, that program holds the data folder, so the
  // second has a copy to hand its job to.
  await vi.waitUntil(() => model.calls.some((call) => taskOf(call).startsWith('First')))
  file('notes.md', 'We sell oolong.')
  const second = swarm('second', { context_paths: ['notes.md'], reconcile: false })
  // The text comes from `notes.md`, named by a relative path beside the spec, and so marks the
  // call as the second swarm's.
  const late = await vi.waitUntil(() => model.calls.find((call) => taskOf(call).includes('We sell oolong.')))
  await held.answer(model.calls.map(taskOf).find((task) => task.startsWith('First'))!)
  await vi.waitUntil(() => first.stdout)
  // The first summary is already printed, but the process must live on while the second job is
  // unfinished.
  expect(first.child.exitCode).toBeNull()

  // The general answer is switched before the held call is failed, so any further call meets the
  // same 400.
  model.answer = { status: 400 }
  await held.answer(taskOf(late), { status: 400 })
  expect(await summary(second)).toMatchObject({ code: 1, ok: false, done: 0, out: join(files, 'second') })
  expect(second.output).toContain('Handed to the running Brennic AI (job hs_')
  expect(await summary(first)).toMatchObject({ code: 0, ok: true, done: 1, merged: true })
  expect(readFileSync(join(files, 'first', 'summary.json'), 'utf8')).toBe(first.stdout.trim())
})

test('beside a running copy, that copy saves the key and runs the swarm; its restart ends the wait', async () => {
  await using bench = await start()
  const { file, begin, swarm } = await commandLine(undefined, bench.dir)
  const key = file('key.txt', 'secret')
  // Both children have the default model address, not the bench's, so a swarm that succeeds was
  // run by the bench's copy.
  const [imported, ran] = [begin(['--import-secret', 'serverKey:FAKE', '--file', key]), swarm('done')]
  expect(await result(imported)).toEqual([0, 'saved serverKey:FAKE\n'])
  // The name was given with FAKE in capitals, and the secret is found under the lower-case form.
  expect([bench.app.store.getSecret('serverKey:fake'), existsSync(key)]).toEqual(['secret', false])
  expect(await summary(ran)).toMatchObject({ code: 0, ok: true, merged: true })

  // This promise never settles, so only the restart can end the wait.
  bench.model.answer = { wait: new Promise(() => {}) }
  const lost = swarm('lost')
  await vi.waitUntil(() => lost.output.includes('Handed to'))
  await bench.restart()
  expect(await summary(lost)).toMatchObject({ code: 3, error: expect.stringContaining('restarted') })
})

test('a copy that was killed with a job that it was handed ends the wait', async () => {
  const model = await modelServer()
  model.answer = { wait: new Promise(() => {}) }
  const { swarm } = await commandLine(model.url)
  const first = swarm('first')
  await vi.waitUntil(() => model.calls.length)
  const second = swarm('second')
  await vi.waitUntil(() => second.output.includes('Handed to'))
  // SIGKILL cannot be caught, so the first copy leaves no word behind and the second has to notice
  // the loss by itself.
  first.child.kill('SIGKILL')
  expect(await summary(second)).toMatchObject({ code: 3, error: expect.stringContaining('has ended') })
})

test('Ctrl+C leaves a swarm that was handed over to the copy that runs it, and says so', async () => {
  await using bench = await start()
  const held = holdAnswers(bench.model)
  const { files, swarm } = await commandLine(undefined, bench.dir)
  const program = swarm('out')
  await held.asked('Rate green')
  // The interrupt must come after the handover; earlier there would be no other copy to go on with
  // the swarm.
  await vi.waitUntil(() => program.output.includes('Handed to'))
  program.child.kill('SIGINT')
  expect(await summary(program)).toMatchObject({
    code: 3,
    ok: false,
    error: expect.stringContaining('goes on with it'),
  })
  await held.answer('Rate green')
  // The caller has ended by now, so a summary file that appears shows that the running copy
  // finished the job.
  await expect.poll(() => existsSync(join(files, 'out', 'summary.json'))).toBe(true)
})

test('closed in the middle of a swarm, it says so once, and no earlier summary is left', async () => {
  const model = await modelServer()
  const { files, swarm } = await commandLine(model.url)
  // This complete run leaves a `summary.json` in the folder, which the interrupted run must not
  // leave standing as its own result.
  expect(await summary(swarm('out'))).toMatchObject({ code: 0 })

  model.answer = { wait: new Promise(() => {}) }
  // The model already counts the first run's calls, so only a higher number shows that the second
  // run is under way.
  const calls = model.calls.length
  const program = swarm('out')
  await vi.waitUntil(() => model.calls.length > calls)
  program.child.kill('SIGTERM')
  // The whole of stdout is compared, so a message printed twice would fail.
  expect(await result(program)).toEqual([3, CLOSED])
  expect(existsSync(join(files, 'out', 'summary.json'))).toBe(false)
})

test('opened during a swarm it gets a window, and gives way to an ordinary copy once the person has left', async () => {
  await using screen = await startScreen()
  const model = await modelServer()
  const answer = Promise.withResolvers<void>()
  model.answer = { text: 'Good.', wait: answer.promise }
  const { files, begin, swarm } = await commandLine(model.url)
  const successor = join(files, 'successor')
  writeFileSync(successor, '#!/bin/sh\necho "$@" > "$0.args"\n', { mode: 0o755 })

  const program = swarm('out', {}, { DISPLAY: process.env.DISPLAY, APPIMAGE: successor })
  await vi.waitUntil(() => model.calls.length)
  // A display is available, yet a swarm alone opens no window; the plain start on the next line
  // brings one up and ends with 0.
  expect(await screen.windows()).toBe(0)
  expect(await begin([]).ended()).toBe(0)
  // The swarm ends while the window is still on its way.
  answer.resolve()
  await expect.poll(screen.activeWindow).toContain('Brennic AI')
  await vi.waitUntil(() => program.stdout)
  // The summary is out, but the process stays as long as the person is at its window.
  expect([program.child.exitCode, await screen.windows()]).toEqual([null, 1])

  // Another program coming to the front counts as the person having left, which lets the first
  // copy end.
  await screen.otherProgram()
  expect(await summary(program)).toMatchObject({ code: 0, ok: true })
  // The successor may write its file only after the first copy has ended, hence the poll.
  await expect.poll(() => readFileSync(`${successor}.args`, 'utf8')).toMatch(/^--quiet/)
})
