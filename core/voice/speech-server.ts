/** The speech-to-text server. It runs on this PC and listens to nobody else, so speech never leaves it. */
import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { safeJson } from '../../common/json.ts'
import { isRecord } from '../../common/records.ts'
import { asText, oneLine } from '../../common/text.ts'
import { sleep } from '../../common/time.ts'
import { SAMPLE_BYTES, TRANSCRIPT_RATE } from '../../common/voice/sound.ts'
import { config } from '../config.ts'
import { childEnv, findProgram, IS_MAC, IS_WIN, LLM_DIR } from '../system/platform.ts'

const HEALTH_TIME = 1500
/** Looks at a server that starts: it may load its model for minutes, as long as its process lives. */
const START_CHECKS = { least: 40, most: 600 }
/** Milliseconds that any recording may take, and for each second of it. */
const PATIENCE = { least: 120_000, perSecond: 5000 }
const BYTES_PER_SECOND = TRANSCRIPT_RATE * SAMPLE_BYTES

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

/** How the server writes silence and noises: "[BLANK_AUDIO]", "(music)", "*Cough*", "♪♪". */
const SOUND_MARKS = /\[[^\]]*\]|\([^)]*\)|\*[^*]+\*|[♪♫]+/g

const TOO_SLOW = 'Speech to text took too long. This PC may be busy.'
const BROKEN_OFF = 'Speech to text ended before it was done.'

/** The words in a WAV file of 16 kHz. Starts the server where it does not run. */
export async function transcribeWav(wav: Uint8Array<ArrayBuffer>, name: string): Promise<string> {
  await ensureWhisper()
  const patience = PATIENCE.least + Math.ceil(wav.length / BYTES_PER_SECOND) * PATIENCE.perSecond
  const { status, body } = await post(wav, name, AbortSignal.timeout(patience)).catch((cause) => {
    throw new Error(cause.name === 'TimeoutError' ? TOO_SLOW : BROKEN_OFF, { cause })
  })
  if (status !== 200) throw new Error(`Speech to text answered ${status}.`)
  const answer = safeJson<unknown>(body, null)
  // A recording that the server could not read is answered with status 200 too.
  if (!isRecord(answer) || answer.error) throw new Error('Speech to text could not read the recording.')
  return oneLine(asText(answer.text).replace(SOUND_MARKS, ' '))
}

/** Node's own `fetch` gives up after five minutes of silence. */
async function post(wav: Uint8Array<ArrayBuffer>, name: string, signal: AbortSignal) {
  const { Agent, FormData, fetch } = await import('undici')
  const body = new FormData()
  body.set('file', new File([wav], name, { type: 'audio/wav' }))
  body.set('response_format', 'json')
  // A model that knows only English takes no notice.
  body.set('language', 'auto')
  const dispatcher = new Agent({ headersTimeout: 0, bodyTimeout: 0 })
  const reply = await fetch(`${config.speechServer}/inference`, { method: 'POST', body, dispatcher, signal })
  return { status: reply.status, body: await reply.text() }
}

/** Shared by all who come while the server starts. */
let starting: Promise<void> | undefined
/** The server that was started here last. */
let server: ChildProcess | undefined

/** Before somebody speaks: fails with what is missing, else sees to it that the server is up when they have spoken. */
export async function wakeWhisper(): Promise<void> {
  if (await whisperUp()) return
  installation()
  // Whoever then has words to write down hears why it did not start.
  ensureWhisper().catch(() => {})
}

function ensureWhisper(): Promise<void> {
  starting ??= startUnlessUp().finally(() => {
    starting = undefined
  })
  return starting
}

async function startUnlessUp(): Promise<void> {
  if (await whisperUp()) return
  // A second one would take as much memory again, and find the port taken.
  if (!isAlive()) launch()
  for (let check = 0; check < (isAlive() ? START_CHECKS.most : START_CHECKS.least); check++) {
    await sleep(config.speechServerPoll)
    if (await whisperUp()) return
  }
  throw new Error("Speech to text didn't start.")
}

const isAlive = () => !!server?.pid && server.exitCode === null && server.signalCode === null

/** Any answer counts, whatever its status. */
const whisperUp = async (): Promise<boolean> => !!(await speechServerStatus(HEALTH_TIME))

/** The HTTP status with which the server answers, or nothing where it does not. It is not started. */
export const speechServerStatus = (timeoutMs: number): Promise<number | undefined> =>
  fetch(config.speechServer, { signal: AbortSignal.timeout(timeoutMs) }).then(
    // The HTTP client must not be left with an unread body that the server then closes.
    (reply) =>
      reply.arrayBuffer().then(
        () => reply.status,
        () => reply.status,
      ),
    () => undefined,
  )

/** The server outlives this program: loading its model takes long. How many threads suit it, it knows itself. */
function launch(): void {
  const { program, model } = installation()
  const { hostname, port } = new URL(config.speechServer)
  const args = ['--host', hostname, '--port', port, '-m', model]
  server = spawn(program, args, { detached: true, stdio: 'ignore', windowsHide: true, env: childEnv() })
  server.on('error', (error) => console.error(`${program} could not be started:`, error)).unref()
}

const installation = () => (IS_WIN ? installedOnWindows() : installed())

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
