export interface VoiceInputSettings {
  /** `mode` and `hotkey` are only kept: the keys are fixed, and every press starts or stops. */
  mode: 'hold' | 'tap'
  hotkey: string
  cleanup: boolean
  sendOnRelease: boolean
  /** Spoken commands are obeyed. */
  handsFree: boolean
}

const DEFAULT_VOICE_INPUT: VoiceInputSettings = {
  mode: 'hold',
  hotkey: 'CommandOrControl+Shift+Space',
  cleanup: true,
  sendOnRelease: false,
  handsFree: false,
}

export const voiceInputOf = (stored?: Partial<VoiceInputSettings>): VoiceInputSettings => ({
  ...DEFAULT_VOICE_INPUT,
  ...stored,
})

export interface VoiceConversationSettings {
  enabled: boolean
  rate: number
  /** The voice's name; empty for the system's default. */
  voiceName: string
  /** Talking over a reply stops it. */
  interrupt: boolean
  /** The conversation listens again once a reply is spoken. */
  autoRestart: boolean
}

const DEFAULT_VOICE_CONVERSATION: VoiceConversationSettings = {
  enabled: true,
  rate: 1,
  voiceName: '',
  interrupt: true,
  autoRestart: true,
}

/** The stored settings, with the defaults for what is not stored. */
export const voiceConversationOf = (
  stored?: Partial<VoiceConversationSettings>,
): VoiceConversationSettings => ({
  ...DEFAULT_VOICE_CONVERSATION,
  ...stored,
  rate: stored?.rate || DEFAULT_VOICE_CONVERSATION.rate,
})
