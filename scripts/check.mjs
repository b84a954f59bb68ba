// `npm run check core/chats`: types, style and tests of some folders only, for whoever works beside others.
import { spawnSync } from 'node:child_process'
import { existsSync, readdirSync, statSync } from 'node:fs'
import { posix, relative, resolve } from 'node:path'
import { importsIn } from './imports.mjs'
import { installPackages, ownNode } from './packages.mjs'
import { ROOT, say } from './run.mjs'

/** What a room can break without having a test for it: names that the core and the interface share. */
const WIRING = 'test/src/wiring.test.ts'
/** The others at this machine check their folders, too. */
const WORKERS = '--maxWorkers=3'
/** A type error in a file names its line. Any other, such as a broken tsconfig.json, concerns every check. */
const IN_FILE = /\(\d+,\d+\): /
const TEST = /\.test\.tsx?$/

const isHere = (/** @type {string} */ place) => existsSync(`${ROOT}/${place}`)

const asked = process.argv.slice(2).map((place) => relative(ROOT, resolve(place)).replaceAll('\\', '/'))
const unknown = asked.filter((place) => !place || place.startsWith('..') || !isHere(place))
if (!asked.length || unknown.length) {
  for (const place of unknown) say(`There is no ${place || 'single folder in that'} here.`)
  say('Usage: npm run check <folder or file> …')
  process.exit(2)
}

await installPackages({ tools: true })
const node = ownNode()
const own = asked.map((place) => testsOf(place).filter(isHere))
const tests = own.flat()
const untested = asked.filter((_, at) => !own[at].length)
const places = [...new Set([...asked, ...tests])]
let failed = false
/** Files of others with type errors, which may come from a change here. */
const elsewhere = new Set()

/** @param {string} script @param {string[]} args */
const tool = (script, args, output = 'inherit') =>
  spawnSync(node, [script, ...args], {
    cwd: ROOT,
    encoding: 'utf8',
    stdio: ['ignore', /** @type {any} */ (output), 'inherit'],
  })

const projects = new Set(
  places.map((place) => {
    const room = place.split('/')[0]
    return ['common', 'src', 'test'].includes(room) ? room : '.'
  }),
)
for (const project of projects) {
  const { stdout, status } = tool(
    'node_modules/typescript/bin/tsc',
    ['-p', project, '--pretty', 'false'],
    'pipe',
  )
  if (status === null) say(`The types of ${project} were not checked: the compiler was ended.`)
  failed ||= status === null
  // A continuation line is indented and belongs to the error above it.
  let shown = false
  for (const line of String(stdout).split('\n').filter(Boolean)) {
    if (!line.startsWith(' ')) shown = !IN_FILE.test(line) || places.some((place) => line.startsWith(place))
    if (shown) say(line)
    else if (!line.startsWith(' ')) elsewhere.add(line.replace(/\(.*/, ''))
    failed ||= shown
  }
}
if (elsewhere.size)
  say(`Type errors also in ${[...elsewhere].join(', ')}: check them if your change may be the cause.`)
failed =
  tool('node_modules/@biomejs/biome/bin/biome', ['check', '--error-on-warnings', ...places]).status !== 0 ||
  failed
failed = tool('scripts/rooms.mjs', []).status !== 0 || failed
if (untested.length)
  say(`No test imports or bears the name of ${untested.join(', ')}: check the folder, too.`)
failed =
  tool('node_modules/vitest/vitest.mjs', ['run', WORKERS, ...new Set([...tests, WIRING])]).status !== 0 ||
  failed
process.exit(failed ? 1 : 0)

/**
 * A folder has all of its tests, a file only those that import it or bear its name.
 * @param {string} place
 */
function testsOf(place) {
  if (TEST.test(place)) return [place]
  if (!statSync(`${ROOT}/${place}`).isDirectory()) return testsOfFile(place)
  return /^test(\/|$)/.test(place) ? [place] : testsFor(place)
}

/**
 * A file that no test imports has those of the files beside it that use it.
 * @param {string} file
 */
function testsOfFile(file) {
  const room = `${posix.dirname(file)}/`
  const imports = [...importsIn(['common', 'core', 'shell', 'src', 'scripts', 'test'])]
  const reached = new Set([file])
  for (let level = [file]; level.length; ) {
    const importers = imports.filter(({ target }) => level.includes(target)).map((one) => one.file)
    const named = level.map((one) => `test/${one.replace(/\.\w+$/, '')}.test.ts`)
    const tests = [...importers.filter((one) => TEST.test(one)), ...named.filter(isHere)]
    if (tests.length) return tests
    level = [...new Set(importers)].filter((one) => one.startsWith(room) && !reached.has(one))
    for (const one of level) reached.add(one)
  }
  return []
}

/**
 * A folder without tests of its own has those of the room around it, or those above that bear its name.
 * @param {string} folder
 * @returns {string[]}
 */
function testsFor(folder) {
  const own = `test/${folder}`
  if (isHere(own)) return [own]
  const above = posix.dirname(folder)
  if (above.includes('/')) return testsFor(above)
  if (!isHere(`test/${above}`)) return []
  return readdirSync(`${ROOT}/test/${above}`)
    .filter((name) => name.startsWith(posix.basename(folder)) && TEST.test(name))
    .map((name) => `test/${above}/${name}`)
}
