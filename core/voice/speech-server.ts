/** The speech-to-text server. It runs on this PC and listens to nobody else, so speech never leaves it. */
import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '../../common/records.ts'
import { asText, oneLine } from '../../common/text.ts'
import { sleep } from '../../common/time.ts'
import { config } from '../config.ts'
import { childEnv, findProgram, IS_MAC, IS_WIN, LLM_DIR } from '../system/platform.ts'

const HEALTH_TIME = 1500
const START_CHECKS = 40
const THREADS = 8

const FOLDER = join(LLM_DIR, 'whisper')
const PROGRAM = 'whisper-server'
const MODEL = 'ggml-small.en.bin'

/** A bare name is looked for on the search path. */
const PROGRAMS = [
  ...['build/bin', 'bin', ''].map((folder) => join(FOLDER, folder, PROGRAM)),
  PROGRAM,
  ...['/usr/bin', '/usr/local/bin', '/opt/homebrew/bin'].map((folder) => join(folder, PROGRAM)),
]
const MODELS = [FOLDER, '/usr/local/share/brennic-ai/whisper', '/opt/homebrew/share/whisper-cpp'].map(
  (folder) => join(folder, MODEL),
)

/** How the server writes silence and noises: "[BLANK_AUDIO]", "(music)". */
const SOUND_MARKS = /\[[^\]]*\]|\([^)]*\)/g

/** The words in a WAV file of 16 kHz. Starts the server where it does not run. */
export async function transcribeWav(wav: Uint8Array<ArrayBuffer>, name: string, timeoutMs: number) {
  await ensureWhisper()
  const body = new FormData()
  body.set('file', new File([wav], name, { type: 'audio/wav' }))
  body.set('response_format', 'json')
  const signal = AbortSignal.timeout(timeoutMs)
  const reply = await fetch(`${config.speechServer}/inference`, { method: 'POST', body, signal })
  if (!reply.ok) {
    await readOff(reply)
    throw new Error(`Speech to text answered ${reply.status}.`)
  }
  const answer = await reply.json().catch(() => undefined)
  // It tells of a recording that it could not read with status 200.
  if (!isRecord(answer) || answer.error) throw new Error('Speech to text could not read the recording.')
  return oneLine(asText(answer.text).replace(SOUND_MARKS, ' '))
}

/** Shared by all who come while the server starts. */
let starting: Promise<void> | undefined

function ensureWhisper(): Promise<void> {
  starting ??= startUnlessUp().finally(() => {
    starting = undefined
  })
  return starting
}

async function startUnlessUp(): Promise<void> {
  if (await whisperUp()) return
  launch()
  for (let check = 0; check < START_CHECKS; check++) {
    await sleep(config.speechServerPoll)
    if (await whisperUp()) return
  }
  throw new Error("Speech to text didn't start.")
}

/** Any answer counts, whatever its status. */
const whisperUp = async (): Promise<boolean> => !!(await speechServerStatus(HEALTH_TIME))

/** The HTTP status with which the server answers, or nothing where it does not. It is not started. */
export const speechServerStatus = (timeoutMs: number): Promise<number | undefined> =>
  fetch(config.speechServer, { signal: AbortSignal.timeout(timeoutMs) }).then(
    (reply) => readOff(reply).then(() => reply.status),
    () => undefined,
  )

/** The HTTP client must not be left with an unread body that the server then closes. */
const readOff = (reply: Response) => reply.arrayBuffer().catch(() => {})

/** The server outlives this program: loading its model takes long. */
function launch(): void {
  const { program, model } = IS_WIN ? installedOnWindows() : installed()
  const { hostname, port } = new URL(config.speechServer)
  const args = ['--host', hostname, '--port', port, '-m', model, '-t', `${THREADS}`]
  spawn(program, args, { detached: true, stdio: 'ignore', windowsHide: true, env: childEnv() })
    .on('error', (error) => console.error(`${program} could not be started:`, error))
    .unref()
}

function installed() {
  const program = findProgram(PROGRAMS)
  const model = MODELS.find((path) => existsSync(path))
  if (program && model) return { program, model }
  const missing = program ? 'the small.en model' : PROGRAM
  const script = IS_MAC ? 'installer-mac/install-brennic-ai.sh' : 'installer-linux/prereqs.sh'
  throw notInstalled(`${missing} is missing: run ${script}, or put them in ~/llm/whisper`)
}

function installedOnWindows() {
  const program = join(FOLDER, 'bin', 'Release', `${PROGRAM}.exe`)
  if (!existsSync(program)) throw notInstalled(FOLDER)
  return { program, model: join(FOLDER, MODEL) }
}

const notInstalled = (detail: string) => new Error(`Speech to text isn't installed on this PC (${detail}).`)
