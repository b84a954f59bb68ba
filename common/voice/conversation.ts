/** The rules of a hands-free conversation. They hold no state: the caller brings it, and its functions. */
import { errorText } from '../errors.ts'
import { oneLine } from '../text.ts'

export type VoiceState =
  'idle' | 'listening' | 'transcribing' | 'thinking' | 'speaking' | 'interrupted' | 'stopped'

/** States in which "stop" has something to stop. */
const BUSY: VoiceState[] = ['thinking', 'speaking', 'transcribing']

/** Louder than this is somebody talking over the reply, however loud the reply is. */
export const BARGE_IN_LEVEL = 0.25

const PHRASES = {
  stop_listening: [
    'stop listening',
    'stop voice conversation',
    'stop conversation',
    'end conversation',
    'stop listening now',
  ],
  repeat: ['repeat that', 'repeat', 'say that again', 'repeat it'],
  new_chat: ['new chat'],
  send_now: ['send now'],
  stop: ['stop', 'stop that', 'stop it'],
}

type Command = keyof typeof PHRASES

interface VoiceCommand {
  command: Command | 'none'
  /** The utterance, when it is no command. */
  text: string
}

const normalizeVoiceText = (transcript: string) => oneLine(transcript.toLowerCase().replace(/[.!?,]+/g, ' '))

/** Polite words around a command, as in "Okay, stop." and "Stop, please." */
const POLITE = /^(?:(?:okay|ok|please|no|hey) )+|(?: please)+$/g
/** "Stop! Stop!" */
const REPEATED = /^(.+?)(?: \1)+$/

/** Only a whole utterance is a command. */
export function parseVoiceCommand(transcript: string): VoiceCommand {
  const words = normalizeVoiceText(transcript).replace(POLITE, '').replace(REPEATED, '$1')
  const command = (Object.keys(PHRASES) as Command[]).find((name) => PHRASES[name].includes(words))
  return command ? { command, text: '' } : { command: 'none', text: words && transcript }
}

export interface VoiceTurn {
  state?: VoiceState
  send?(text: string): unknown
  stop?(): unknown
  speak?(text: string): unknown
  speakLast?(): unknown
  onEnd?(): void
  onNewChat?(): unknown
}

interface VoiceTurnResult {
  state: VoiceState
  action: 'listen' | 'ended' | 'repeat' | 'new_chat' | 'sent' | 'stopped' | 'ignored_stop' | 'retry'
  sent: boolean
  /** Why nothing was heard, with `retry`. */
  error?: string
}

const outcome = (action: VoiceTurnResult['action'], state: VoiceState = 'listening'): VoiceTurnResult => ({
  state,
  action,
  sent: action === 'sent',
})

/** Acts on what was heard: sends it at most once, and never a command. */
export async function processVoiceTranscript(
  turn: VoiceTurn & { transcript: string },
): Promise<VoiceTurnResult> {
  const { command, text } = parseVoiceCommand(turn.transcript.trim())
  switch (command) {
    case 'stop_listening':
      turn.onEnd?.()
      return outcome('ended', 'stopped')
    case 'repeat':
      await (turn.speakLast ? turn.speakLast() : turn.speak?.(''))
      return outcome('repeat')
    case 'new_chat':
      await turn.onNewChat?.()
      return outcome('new_chat')
    case 'stop':
      if (!BUSY.includes(turn.state ?? 'listening')) return outcome('ignored_stop')
      await turn.stop?.()
      return outcome('stopped', 'interrupted')
    default:
      if (!text) return outcome('listen')
      await turn.send?.(text)
      return outcome('sent', 'thinking')
  }
}

/** Hears one utterance and acts on it. */
export async function runVoiceTurn(
  turn: VoiceTurn & { dictate(): Promise<string> },
): Promise<VoiceTurnResult> {
  let transcript: string
  try {
    transcript = await turn.dictate()
  } catch (error) {
    return { ...outcome('retry'), error: errorText(error) }
  }
  return processVoiceTranscript({ ...turn, transcript })
}

interface BargeIn {
  state: VoiceState
  level?: number
  threshold?: number
  cancelSpeak?(): void
}

export function handleBargeIn({ state, level = 0, threshold = BARGE_IN_LEVEL, cancelSpeak }: BargeIn) {
  if (state !== 'speaking' || level <= threshold)
    return { state, action: 'none', interrupted: false } as const
  cancelSpeak?.()
  return { state: 'listening', action: 'barge_in', interrupted: true } as const
}
