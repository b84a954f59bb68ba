/**
 * The hands-free loop: listen, send, wait for the reply, speak it, listen again. One step runs at a time, and
 * whatever begins another ends it by its signal. So a reply leads to one turn at most, and Stop reaches all.
 */

import { messageText } from '../../../common/chats/message-text.ts'
import { errorText } from '../../../common/errors.ts'
import { oneLine } from '../../../common/text.ts'
import { sleep, unlessStopped } from '../../../common/time.ts'
import {
  handleBargeIn,
  parseVoiceCommand,
  processVoiceTranscript,
  runVoiceTurn,
  type VoiceTurn,
} from '../../../common/voice/conversation.ts'
import { voiceConversationOf } from '../../../common/voice/settings.ts'
import { watchForTalking } from '../../../common/voice/talking-over.ts'
import { WINDOW_EVENTS } from '../../constants.ts'
import { stopAnswer } from '../../store/regenerate.ts'
import { isAudible, speakText, stopSpeaking } from '../../store/speech.ts'
import { isLimitedWebUser } from '../../store/start.ts'
import { useAppStore } from '../../store/store.ts'
import type { VoiceConversation } from '../../store/voice.ts'
import { sendWindowEvent } from '../widgets/window-events.ts'
import { hear, overhear } from './hearing.ts'
import { type Block, type Microphone, openMicrophone, tellOnReturn, whenAborted } from './microphone.ts'
import { speechIn, unfinishedSpeech } from './recording.ts'

/** Milliseconds. */
const LOOK_EVERY = 300
const REPLY_PATIENCE = 180_000
const SPEECH_PATIENCE = 120_000
/** What comes back empty or fails sooner than this would do so again and again. */
const AT_ONCE = 1000
/** Blocks of sound, about a minute. */
const MEMORY = 600

const NO_MICROPHONE = 'Microphone permission was denied or no microphone was found.'
const HIDDEN = 'The voice conversation ended, since its window was hidden.'
const ENDINGS: Record<string, string> = { lost: NO_MICROPHONE, hidden: HIDDEN }

const app = useAppStore.getState
const show = (change: Partial<VoiceConversation>): void => app().setVoice(change)
const settings = () => voiceConversationOf(app().settings?.voiceConversation)

/** What lasts from Start until Stop. */
let session: { end: AbortController; microphone: Promise<Microphone> } | undefined
let step = new AbortController()
/** What the microphone heard since the last recording. */
let unheard: Block[] = []

// What was said in a private chat ends with it: it is not shown, repeated or sent in the next one.
useAppStore.subscribe(({ chatId }, before) => {
  if (!before.chat?.private || chatId === before.chatId) return
  show({ transcript: '', lastUser: '', lastAssistant: '' })
  unheard = []
  if (!app().voice.isUnderWay) return
  stopSpeaking()
  listen()
})

/** Begins a step in place of the running one. After a step that begins no other, the loop waits for Start. */
async function run(work: (signal: AbortSignal) => Promise<unknown>): Promise<void> {
  step.abort()
  const { signal } = (step = new AbortController())
  show({ isUnderWay: true })
  await work(signal).catch((error) => signal.aborted || show({ error: errorText(error) }))
  if (!signal.aborted) show({ isUnderWay: false, state: session ? 'listening' : 'stopped' })
}

export function start() {
  if (!settings().enabled) return show({ error: 'Voice conversation is turned off in Settings.' })
  if (session && app().voice.isUnderWay) return
  // Dictation and conversation would both hear the same words.
  if (app().ui.dictating) sendWindowEvent(WINDOW_EVENTS.dictate)
  const end = new AbortController()
  session ??= { end, microphone: open(end.signal) }
  stopSpeaking()
  show({ active: true })
  listen()
}

export function stop(error = ''): void {
  step.abort()
  session?.end.abort()
  session = undefined
  unheard = []
  stopSpeaking()
  show({ state: 'stopped', active: false, isUnderWay: false, level: 0, error })
}

export const interrupt = () =>
  void run(async (signal) => {
    show({ state: 'interrupted' })
    await stopReply()
    if (!signal.aborted) listen()
  })

export function repeat(): void {
  const { lastAssistant } = app().voice
  if (lastAssistant) void run((signal) => speakReply(lastAssistant, signal))
}

/** Acts once more on what was heard last. */
export function sendNow(): void {
  const { transcript, state } = app().voice
  if (transcript) void run((signal) => processVoiceTranscript({ transcript, state, ...actions(signal) }))
}

function open(until: AbortSignal): Promise<Microphone> {
  const opening = openMicrophone(true, until)
  opening.then(
    (microphone) => {
      const { listeners, closed } = microphone
      listeners.add(({ level }) => show({ level }))
      listeners.add(giveWayToReading).add(keepUnheard(microphone)).add(watchForBargeIn(microphone))
      whenAborted(closed, () => {
        if (until.aborted) return
        stop(ENDINGS[closed.reason])
        // The panel may be closed.
        if (closed.reason === 'hidden') tellOnReturn(HIDDEN)
      })
    },
    () => until.aborted || stop(NO_MICROPHONE),
  )
  return opening
}

/** What is read aloud from elsewhere in the window must not be taken for the person's words, and be sent. */
function giveWayToReading(): void {
  const { voice, ui } = app()
  if (ui.speaking && voice.state === 'listening' && voice.isUnderWay) void run(listenAfterSpeech)
}

/** Whoever speaks while nothing records is in the middle of a sentence when it listens again. */
function keepUnheard(microphone: Microphone): (block: Block) => void {
  let hasRead = false
  return (block) => {
    const { voice, ui } = app()
    // The voice that reads a reply aloud, and its echo, are none of the person's.
    hasRead = ui.speaking || (hasRead && voice.state === 'speaking')
    unheard = hasRead || microphone.isRecorded ? [] : [...unheard, block].slice(-MEMORY)
  }
}

function watchForBargeIn(microphone: Microphone): (block: Block) => void {
  let watch: ReturnType<typeof watchForTalking<Block>> | undefined
  return (block) => {
    const { state } = app().voice
    const mayInterrupt = state === 'speaking' && isAudible() && settings().interrupt
    watch = mayInterrupt ? (watch ?? watchForTalking()) : undefined
    const talking = watch?.(block)
    if (!talking) return
    const { blocks, threshold } = talking
    if (!handleBargeIn({ state, level: block.level, threshold, cancelSpeak: stopSpeaking }).interrupted)
      return
    microphone.unrecorded = blocks
    listen()
  }
}

function listen(): void {
  const opening = session?.microphone
  if (opening) void run(async (signal) => listenTurn(await unlessStopped(opening, signal), signal))
}

async function listenTurn(microphone: Microphone, signal: AbortSignal): Promise<void> {
  show({ state: 'listening', error: '' })
  // Without its first words a sentence may say the opposite.
  if (!microphone.unrecorded.length) microphone.unrecorded.push(...unfinishedSpeech(unheard))
  const startedAt = performance.now()
  let transcript = ''
  async function dictate(): Promise<string> {
    do {
      const words = await hear(microphone, signal).catch((error) => {
        if (!transcript) throw error
        return ''
      })
      signal.throwIfAborted()
      transcript = oneLine(`${transcript} ${words}`)
      show({ transcript })
    } while (hasSaidMore(microphone, transcript))
    return transcript
  }
  const { error } = await runVoiceTurn({ dictate, ...actions(signal) })
  if (signal.aborted || transcript) return
  const mayGoOn = !error || isLimitedWebUser(app().web)
  if (mayGoOn && performance.now() - startedAt > AT_ONCE) listen()
  else show({ error: error ?? '' })
}

/** While words are written down, which may take long, it still says "Listening": what is said then counts too. */
function hasSaidMore(microphone: Microphone, transcript: string): boolean {
  const isCommand = parseVoiceCommand(transcript).command !== 'none'
  if (isCommand || app().voice.mode !== 'whisper') return false
  microphone.unrecorded = speechIn([...microphone.unrecorded, ...unheard])
  unheard = []
  return microphone.unrecorded.length > 0
}

const actions = (signal: AbortSignal): VoiceTurn => ({
  send: (text) => ask(text, signal),
  stop: interrupt,
  speakLast: repeat,
  onEnd: stop,
  async onNewChat() {
    await app().newChat()
    if (!signal.aborted) listen()
  },
})

async function stopReply(): Promise<void> {
  const { chatId } = app()
  stopSpeaking()
  if (chatId) await stopAnswer(chatId).catch(() => {})
}

async function ask(text: string, signal: AbortSignal): Promise<void> {
  show({ lastUser: text, state: 'thinking' })
  const count = app().chat?.messages.length ?? 0
  const replied = new AbortController()
  const meanwhile = AbortSignal.any([signal, replied.signal])
  session?.microphone.then((microphone) => listenForStop(microphone, meanwhile)).catch(() => {})
  const reply = await app()
    .send(text)
    .then((chatId) => session && waitForReply(chatId, count, signal))
    .finally(() => replied.abort())
  if (reply) await speakReply(reply, signal)
}

/** While an answer is written, only the words that stop it, or the conversation, count. */
async function listenForStop(microphone: Microphone, signal: AbortSignal): Promise<void> {
  while (!signal.aborted) {
    const startedAt = performance.now()
    const transcript = await overhear(microphone, signal)
    const { command } = parseVoiceCommand(transcript)
    if (signal.aborted) return
    if (command === 'stop' || command === 'stop_listening') {
      show({ transcript })
      return sendNow()
    }
    if (!transcript && performance.now() - startedAt < AT_ONCE) return
  }
}

/** The words of the answer that follows the first `count` messages; nothing when it fails or is too slow. */
async function waitForReply(chatId: string, count: number, signal: AbortSignal): Promise<string | undefined> {
  for (let waited = 0; waited < REPLY_PATIENCE; waited += LOOK_EVERY) {
    await sleep(LOOK_EVERY, signal)
    // What has a source is a note of background work, not the answer.
    const last = app()
      .paneChats[chatId]?.messages.slice(count)
      .findLast(({ source }) => !source)
    if (last?.role === 'assistant' && last.status !== 'streaming')
      return last.status === 'done' ? messageText(last) : undefined
  }
}

async function speakReply(text: string, signal: AbortSignal): Promise<void> {
  show({ lastAssistant: text })
  if (!settings().enabled) return
  speakText(text, settings())
  await listenAfterSpeech(signal)
}

async function listenAfterSpeech(signal: AbortSignal): Promise<void> {
  show({ state: 'speaking' })
  const startedAt = performance.now()
  do await sleep(LOOK_EVERY, signal)
  while (app().ui.speaking)
  if (settings().autoRestart && performance.now() - startedAt < SPEECH_PATIENCE) listen()
}
