import type { VoiceState } from '../../common/voice/conversation.ts'
import { isSidePage } from '../api/launch.ts'
import type { Speech } from '../components/voice/recording.ts'
import { WINDOW_EVENTS } from '../constants.ts'
import { forgetSpeech, keepSpeech, takeUpSpeech } from './kept-speech.ts'
import { atStart, type Slice } from './state.ts'

export interface VoiceConversation {
  state: VoiceState
  /** From Start until Stop: the microphone is on. */
  active: boolean
  /** The conversation listens, waits for a reply or speaks. Otherwise the next turn waits for Start. */
  isUnderWay: boolean
  /** The microphone's loudness, from 0 to 1. */
  level: number
  /** What was heard last, command or not. */
  transcript: string
  lastUser: string
  lastAssistant: string
  error: string
  /** What writes speech down: this PC, else the browser; 'push' when neither could. */
  mode: 'whisper' | 'recognition' | 'push'
}

/** Speech that could not be written down. It waits until it is, or until the person lets it go. */
export interface UnwrittenSpeech {
  id: string
  /** The web user who spoke; none on the desktop. */
  user?: string
  speech: Speech
  reason: string
  isPrivate: boolean
  /** The recording may go into the voice profile. */
  mayKeep: boolean
}

atStart({ load: (state) => state.takeUpUnwritten() })

interface VoiceSlice {
  unwritten: UnwrittenSpeech[]
  setUnwritten(unwritten: UnwrittenSpeech[]): void
  /** Brings back what waited when its page was closed. */
  takeUpUnwritten(): Promise<void>
  /** The window has one microphone and so one conversation, which talks in the open chat. */
  voice: VoiceConversation
  setVoice(change: Partial<VoiceConversation>): void
}

export const voice: Slice<VoiceSlice> = (set, get) => ({
  voice: {
    state: 'idle',
    active: false,
    isUnderWay: false,
    level: 0,
    transcript: '',
    lastUser: '',
    lastAssistant: '',
    error: '',
    mode: 'whisper',
  },
  unwritten: [],
  setUnwritten(unwritten) {
    const before = get().unwritten
    set({ unwritten })
    const lacks = (all: UnwrittenSpeech[], { id }: UnwrittenSpeech) => !all.some((one) => one.id === id)
    for (const one of unwritten) if (!one.isPrivate && lacks(before, one)) void keepSpeech(one)
    for (const one of before) if (lacks(unwritten, one)) void forgetSpeech(one.id)
  },
  async takeUpUnwritten() {
    if (isSidePage) return
    await takeUpSpeech(get().web?.user, (speech) => get().setUnwritten([...get().unwritten, speech]))
  },
  setVoice: (change) => set(({ voice }) => ({ voice: { ...voice, ...change } })),
})

/** Push-to-talk may be pressed while the page still starts, before there is a message box to hear it. */
let isPressed = false
const notePress = () => {
  isPressed = !isPressed
}
globalThis.addEventListener?.(WINDOW_EVENTS.pushToTalk, notePress)

/** Whether push-to-talk was pressed that early; true only for the first who asks. */
export function takeEarlyPress(): boolean {
  removeEventListener(WINDOW_EVENTS.pushToTalk, notePress)
  const was = isPressed
  isPressed = false
  return was
}
