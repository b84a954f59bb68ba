// Finds the web engine: a Chromium, Chrome or Edge that is already installed.
import { accessSync, constants, readFileSync, statSync } from 'node:fs'
import { delimiter, join } from 'node:path'

const NAMES = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
  'microsoft-edge-stable',
  'chrome',
]

const PLACES = {
  linux: ['/snap/bin/chromium', '/opt/google/chrome/chrome', '/opt/microsoft/msedge/msedge'],
  darwin: [
    '/Applications/Chromium.app/Contents/MacOS/Chromium',
    '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
    '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
  ],
  win32: [process.env.ProgramFiles, process.env['ProgramFiles(x86)'], process.env.LOCALAPPDATA]
    .filter((folder) => folder !== undefined)
    .flatMap((folder) => [
      join(folder, 'Google', 'Chrome', 'Application', 'chrome.exe'),
      join(folder, 'Chromium', 'Application', 'chrome.exe'),
      join(folder, 'Microsoft', 'Edge', 'Application', 'msedge.exe'),
    ]),
}

/** Bytes. Scripts that start another program are smaller, and no program is. */
const SCRIPT = 4096

/** @param {string} file */
function runs(file) {
  try {
    accessSync(file, constants.X_OK)
    return !callsStore(file)
  } catch {
    return false
  }
}

/**
 * Ubuntu's own `chromium-browser` only calls the Chromium of its store, which may not be there, and which has a place of
 * its own below.
 * @param {string} file
 */
const callsStore = (file) => statSync(file).size < SCRIPT && readFileSync(file, 'utf8').includes(STORE)

/** Where the programs of Ubuntu's store are started. */
const STORE = '/snap/bin/'

/**
 * Whether a web engine comes from Ubuntu's store. Such a one may write into no hidden folder of the person's.
 * @param {string} program
 */
export const isFromStore = (program) => program.includes(STORE)

/**
 * The path of the web engine: the one that `BRENNIC_CHROMIUM` or the caller names, else the first found.
 * @param {string} [preferred]
 * @returns {string | undefined}
 */
export function findChromium(preferred = process.env.BRENNIC_CHROMIUM) {
  const ending = process.platform === 'win32' ? '.exe' : ''
  const onPath = (process.env.PATH ?? '')
    .split(delimiter)
    .flatMap((folder) => NAMES.map((name) => join(folder, name + ending)))
  const usual = PLACES[/** @type {keyof typeof PLACES} */ (process.platform)] ?? []
  return [preferred, ...onPath, ...usual].find((file) => file && runs(file))
}
