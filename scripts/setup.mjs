// Brings a fresh clone to where it can start and test itself. Every step skips what is done already.
// It runs before any package is there, and under whatever Node the machine has: plain JavaScript only.
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { cpSync, existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join, resolve, sep } from 'node:path'
import { findChromium } from './chromium.mjs'
import { arePackagesThere, askForRefused, installPackages, isInstalled, ownNode } from './packages.mjs'
import { askForPatience, endPatience, fail, ROOT, say, tellOnScreen, tryToRun } from './run.mjs'
import { alone } from './set-up-lock.mjs'
import { releaseIn, versionsFolder } from './versions.mjs'

/** What the interface is built from. */
const INTERFACE_SOURCES = ['src', 'common', 'public', 'index.html', 'vite.config.ts', 'package-lock.json']

/** Debian packages that the tests use, by the program, or the file, that each brings. */
const TEST_PROGRAMS = {
  Xvfb: 'xvfb',
  openbox: 'openbox',
  xdotool: 'xdotool',
  wmctrl: 'wmctrl',
  xwininfo: 'x11-utils',
  gdbus: 'libglib2.0-bin',
  ss: 'iproute2',
  mcs: 'mono-mcs',
  '/usr/share/dbus-1/services/org.a11y.Bus.service': 'at-spi2-core',
  python3: 'python3',
  git: 'git',
  age: 'age',
  'dbus-run-session': 'dbus-daemon',
  'xdg-open': 'xdg-utils',
}

/** Debian packages that the tests use from the system's Python, by what each lets it load. */
const TEST_BINDINGS = {
  'Gio 2.0': 'python3-gi',
  'Gtk 3.0': 'gir1.2-gtk-3.0',
  'Atspi 2.0': 'gir1.2-atspi-2.0',
}

/**
 * @param {{ tests?: boolean, build?: boolean }} [options]
 */
export async function setUp({ tests = false, build = true } = {}) {
  // The interface's builder takes them for the beginning of something else.
  if (/[#?]/.test(ROOT))
    fail(
      `The program cannot be set up in ${ROOT}: rename the folder so that its path has no # and no ?, and start again.`,
    )
  // Among them is a library without which the program's own Node does not run.
  if (tests) await programs(tests)
  await installPackages({ tools: tests || undefined })
  if (build) await buildInterface()
  if (!tests) await programs(tests)
}

/** For a start: what has changed under a copy that runs waits until that has ended. */
export async function setUpToStart() {
  if (arePackagesThere() && isInterfaceBuilt()) return programs(false)
  tellOnScreen()
  // A folder that was never set up is not that of the copy which runs.
  if (isInstalled() && isRunning())
    return say(
      'Brennic AI runs, and its files have changed. Quit it with Ctrl+Q and start it again for the new version.',
    )
  await setUp()
  endPatience()
}

const isRunning = () => spawnSync(ownNode(), [join(ROOT, 'scripts', 'running.ts')]).status === 0

export async function buildInterface() {
  // An install that is complete also starts for people who may not write to it.
  if (!isInterfaceBuilt()) await alone(builtInterface)
}

/** Holds the state of the sources from which `dist` was built, or the version of the release that brought it. */
const BUILT = join(ROOT, 'dist', '.built')

function interfaceState() {
  const sources = createHash('sha256')
  for (const path of INTERFACE_SOURCES) fingerprint(join(ROOT, path), sources)
  return sources.digest('hex')
}

/** Whether `dist` holds the interface as its sources are now. */
export const isInterfaceBuilt = () => [releaseIn(ROOT), interfaceState()].includes(read(BUILT))

async function builtInterface() {
  if (isInterfaceBuilt()) return
  const state = interfaceState()
  askForPatience('Building the interface…')
  keepForOpenPages()
  const vite = join(ROOT, 'node_modules', 'vite', 'bin', 'vite.js')
  // Started by a test, it would otherwise be built with the slow React that warns developers.
  const env = { ...process.env, NODE_ENV: 'production' }
  const options = { env, quiet: true, writes: true }
  const { hasWorked, output } = await tryToRun(ownNode(), [vite, 'build', '--logLevel', 'warn'], options)
  if (hasWorked) return writeFileSync(BUILT, state)
  const refused = /Cannot find (native binding|module)/.test(output) ? askForRefused() : []
  if (refused.length)
    fail(
      `npm's registry refuses what the program needs: ${refused.join(', ')}. Have it allowed there, or give npm another registry, and start again.`,
    )
  fail(isBlocked(output) ? BLOCKED : `${output}The interface could not be built.`)
}

/** Pages of the interface before may still be open, at an organisation's members, and load their parts when needed. */
function keepForOpenPages() {
  const [dist, kept] = [join(ROOT, 'dist'), join(versionsFolder(ROOT), 'before', 'dist')]
  rmSync(kept, { recursive: true, force: true })
  if (existsSync(dist)) cpSync(dist, kept, { recursive: true })
}

const BLOCKED =
  'Windows has kept a part of the program from loading. Smart App Control does that to whatever it does not know: see Windows Security, App & browser control.'

/** The packages are complete by now, so the part is there. */
const isBlocked = (/** @type {string} */ output) =>
  process.platform === 'win32' && output.includes('Cannot find native binding')

/** @param {boolean} tests */
async function programs(tests) {
  const missing = findChromium() ? [] : ['chromium']
  if (tests && process.platform === 'linux') {
    for (const [program, name] of Object.entries(TEST_PROGRAMS)) if (!onPath(program)) missing.push(name)
    for (const [binding, name] of Object.entries(TEST_BINDINGS)) if (!pythonHas(binding)) missing.push(name)
    if (lacksLibrary('libatomic.so.1')) missing.push('libatomic1')
  }
  if (!missing.length) return
  let output = ''
  if (process.getuid?.() === 0 && onPath('apt-get')) {
    const installed = await installPrograms(missing)
    if (installed.hasWorked) return
    // Ubuntu has Chromium only in its store. Without a window the program runs, too.
    output = installed.output
  }
  const what = missing[0] === 'chromium' ? 'Chromium, Google Chrome or Microsoft Edge' : missing.join(', ')
  if (tests) fail(`${output}The tests need ${missing.join(', ')}. Install them and start again.`)
  say(`The window needs ${what}: please install one. Until then, open the address below in your browser.`)
}

/** @param {string[]} names */
async function installPrograms(names) {
  say(`Installing ${names.join(', ')}…`)
  const options = { env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }, quiet: true }
  await tryToRun('apt-get', ['update', '-qq'], options)
  return tryToRun('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...names], options)
}

/**
 * Feeds names, sizes and times of everything under `path` into `hash`: enough to see a change, quick to read.
 * @param {string} path
 * @param {import('node:crypto').Hash} hash
 */
function fingerprint(path, hash) {
  const stats = statSync(path, { throwIfNoEntry: false })
  if (!stats) return
  if (!stats.isDirectory()) {
    hash.update(`${path}\0${stats.size}\0${stats.mtimeMs}\0`)
    return
  }
  for (const name of readdirSync(path).sort()) fingerprint(path + sep + name, hash)
}

/** @param {string} program */
function onPath(program) {
  return (process.env.PATH ?? '').split(':').some((folder) => existsSync(resolve(folder, program)))
}

/** @param {string} name */
function lacksLibrary(name) {
  const { stdout } = spawnSync('/sbin/ldconfig', ['-p'], { encoding: 'utf8' })
  return !!stdout && !stdout.includes(name)
}

/** @param {string} binding */
function pythonHas(binding) {
  const load = 'import gi, sys; gi.require_version(*sys.argv[1].split())'
  return spawnSync('/usr/bin/python3', ['-c', load, binding]).status === 0
}

/** @param {string} file */
function read(file) {
  return existsSync(file) ? readFileSync(file, 'utf8') : ''
}
