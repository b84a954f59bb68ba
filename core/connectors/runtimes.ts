import type { McpCatalogEntry } from '../../common/connectors.ts'
import { findProgram, IS_WIN, runProgram } from '../system/platform.ts'

const NODE_PAGE = 'https://nodejs.org/en/download'
const PYTHON_PAGE = 'https://www.python.org/downloads/'

const installNode = (command: string) =>
  `Install Node.js: ${command} (or download from ${NODE_PAGE}), then quit and reopen Brennic AI.`

const HINTS: Record<string, Record<string, string>> = {
  node: {
    win32: installNode('winget install OpenJS.NodeJS.LTS'),
    darwin: installNode('brew install node'),
    linux: installNode('sudo apt install nodejs npm'),
  },
  python3: {
    win32: `Install Python: winget install Python.Python.3.12 (or download from ${PYTHON_PAGE}).`,
    darwin: `Install Python: brew install python3 (or download from ${PYTHON_PAGE}).`,
    linux: 'Install Python: sudo apt install python3.',
  },
}
const GENERAL_HINT =
  'This connector runs a local program that is missing; install the program shown in its docs, then try again.'

/** Commands that come with a runtime of another name. */
const COMES_WITH: Record<string, string> = { npx: 'node', npm: 'node', python: 'python3' }

function installHintFor(runtimes: string[]): string {
  const known = Object.keys(HINTS).filter((runtime) => runtimes.includes(runtime))
  return (
    known.map((runtime) => HINTS[runtime][process.platform] ?? HINTS[runtime].linux).join(' ') || GENERAL_HINT
  )
}

export const missingProgramText = (command: string): string =>
  `Could not find the program "${command}". ${installHintFor([COMES_WITH[command] ?? command])}`

const isInstalled = async (name: string) =>
  IS_WIN ? (await runProgram('where.exe', [name])).code === 0 : !!findProgram([name])

/** Which of the programs that an entry needs this PC lacks, and how to get them. */
export async function runtimeCheck({
  runtime = [],
}: McpCatalogEntry): Promise<{ missing: string[]; hint: string }> {
  const found = await Promise.all(runtime.map(isInstalled))
  const missing = runtime.filter((_, index) => !found[index])
  return { missing, hint: missing.length ? installHintFor(runtime) : '' }
}
