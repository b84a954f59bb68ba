// How the scripts run other programs, and tell the person. Plain JavaScript for any Node from 18 on.
import { spawn } from 'node:child_process'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { showAlert } from './alert.mjs'

export const ROOT = dirname(dirname(fileURLToPath(import.meta.url)))

/** Milliseconds. */
const LOOK_EVERY = 500

/** What ends this process while it waits for another. */
const SIGNALS = /** @type {const} */ (['SIGINT', 'SIGTERM', 'SIGHUP'])

/**
 * @typedef {{
 *   shell?: boolean, env?: NodeJS.ProcessEnv, quiet?: boolean, writes?: boolean,
 *   hopeless?: (output: string) => boolean
 * }} Options
 * `quiet`: its output is shown only when it fails. `writes`: it writes files that a next start writes too, and so
 * never outlives this process. `hopeless`: says by what was printed whether to end it.
 */

/**
 * Runs a command to its end, and resolves with what it printed.
 * @param {string} command
 * @param {string[]} args
 * @param {Options} [options]
 * @returns {Promise<{ hasWorked: boolean, output: string }>}
 */
export function tryToRun(command, args, { quiet = false, writes = false, hopeless, ...options } = {}) {
  const child = spawn(command, args, {
    cwd: ROOT,
    stdio: quiet ? ['ignore', 'pipe', 'pipe'] : 'inherit',
    ...options,
  })
  let output = ''
  for (const stream of [child.stdout, child.stderr]) {
    stream?.on('data', (text) => {
      output += text
    })
  }
  const look = hopeless && setInterval(() => hopeless(output) && child.kill('SIGKILL'), LOOK_EVERY)

  let isStopped = false
  const stop = (/** @type {NodeJS.Signals} */ signal) => {
    isStopped = true
    // A terminal has told both.
    if (writes) child.kill('SIGKILL')
    else if (signal !== 'SIGINT') child.kill(signal)
  }
  for (const signal of SIGNALS) process.on(signal, stop)

  return new Promise((resolve) => {
    const end = (/** @type {boolean} */ hasWorked) => {
      clearInterval(look)
      for (const signal of SIGNALS) process.off(signal, stop)
      if (isStopped) process.exit(hasWorked ? 0 : 1)
      resolve({ hasWorked, output })
    }
    child.on('error', (error) => {
      output += `${command}: ${error.message}\n`
      end(false)
    })
    child.on('close', (code) => end(code === 0))
  })
}

/**
 * Runs a command to its end, and ends with it when it fails.
 * @param {string} command
 * @param {string[]} args
 * @param {Options} [options]
 */
export async function run(command, args, options) {
  const { hasWorked, output } = await tryToRun(command, args, options)
  if (!hasWorked) fail(`${output}"${command} ${args[0]}" failed.`)
}

/** Who started the program by its icon has no terminal, and would see nothing while it is set up. */
const TITLE = { wait: 'Brennic AI is being set up', fail: 'Brennic AI cannot start' }
const ICON = join(ROOT, 'build', 'icon.png')

let isOnScreen = false
/** @type {ReturnType<typeof showAlert>} */
let asking

/** From now on, what delays or ends the set-up also appears on the screen, unless a terminal shows it. */
export function tellOnScreen() {
  isOnScreen = true
}

/** @param {string} text */
export function say(text) {
  process.stderr.write(`${text}\n`)
}

/**
 * Says what takes a while, on the screen until the next such message or `endPatience`.
 * @param {string} text
 */
export function askForPatience(text) {
  say(text)
  endPatience()
  if (isOnScreen) asking = showAlert(TITLE.wait, text, ICON, { isNews: true })
}

export const endPatience = () => void asking?.kill()

/**
 * @param {string} text
 * @returns {never}
 */
export function fail(text) {
  say(text)
  endPatience()
  if (isOnScreen) showAlert(TITLE.fail, text, ICON)
  process.exit(1)
}
